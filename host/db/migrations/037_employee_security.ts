/*
 * Adds columns for failed logins, locking and a forced password change to employees, and marks the
 * accounts whose stored password equals one of the initial digests. It then hands combo and system
 * codes to backfillPermissions for one role.
 */
import type { Connection } from '@/host/db/connection'
import { initialPasswordDigests } from '@/host/db/initialPasswords'
import { addColumns, change, logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('037')

const comboCodes = ['combo_create', 'combo_edit', 'combo_delete', 'combo_manage']
const systemCodes = ['manage_employees', 'manage_settings']

export function up(db: Connection): void {
  addColumns(db, log, 'employees', {
    must_change_password: 'INTEGER DEFAULT 0',
    failed_attempts: 'INTEGER DEFAULT 0',
    locked_until: 'DATETIME',
  })

  let marked = 0
  for (const digest of initialPasswordDigests()) {
    // An account already marked fails the second condition, so the total counts it once even if a
    // digest repeats.
    marked += change(
      db,
      `UPDATE employees SET must_change_password = 1
        WHERE password = ? AND must_change_password = 0`,
      digest,
    )
  }
  if (marked > 0) log(`✓ ${marked} 个账号仍在使用初始密码，下次登录须修改`)

  backfillPermissions(db, log, {
    roles: ['店长'],
    codes: [...comboCodes, ...systemCodes],
    // The six codes stand in one list above; an object takes four under combo and two under
    // system.
    addToObject(permissions) {
      addToBucket(permissions, 'combo', comboCodes)
      addToBucket(permissions, 'system', systemCodes)
    },
  })
}
