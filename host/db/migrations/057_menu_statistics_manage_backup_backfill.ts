/*
 * Hands two permission codes to backfillPermissions for two roles; in an object one goes under
 * menus and the other under system.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('057')

export function up(db: Connection): void {
  backfillPermissions(db, log, {
    roles: ['老板', '店长'],
    codes: ['menu_statistics', 'manage_backup'],
    addToObject(permissions) {
      addToBucket(permissions, 'menus', ['menu_statistics'])
      addToBucket(permissions, 'system', ['manage_backup'])
    },
    leaveAll: true,
  })
}
