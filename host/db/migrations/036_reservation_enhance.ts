/*
 * Adds a reservation id to orders and deposit columns to table_reservations, stores an expiry
 * setting of 2 and hands manage_reservation to backfillPermissions for two roles.
 */
import type { Connection } from '@/host/db/connection'
import { addColumns, change, logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('036')

export function up(db: Connection): void {
  addColumns(db, log, 'orders', { reservation_id: 'INTEGER' })
  addColumns(db, log, 'table_reservations', {
    deposit_paid: 'INTEGER DEFAULT 0',
    deposit_pay_method: 'VARCHAR(20)',
    deposit_transaction_no: 'VARCHAR(64)',
  })
  change(db, "INSERT OR IGNORE INTO settings (key, value) VALUES ('reservation_expire_hours', '2')")
  backfillPermissions(db, log, {
    roles: ['店长', '收银员'],
    codes: ['manage_reservation'],
    // Permission objects come in two shapes: with a menus array the code joins that array,
    // otherwise it becomes a flag on the object itself.
    addToObject(permissions) {
      if (Array.isArray(permissions.menus)) {
        addToBucket(permissions, 'menus', ['manage_reservation'])
      } else {
        permissions.manage_reservation = true
      }
    },
    fillEmpty: false,
  })
}
