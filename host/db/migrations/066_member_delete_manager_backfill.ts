/*
 * Gives accounts with the 店长 role the member_delete code, in a plain list or under menus, sparing
 * lists with "all".
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('066')

export function up(db: Connection): void {
  backfillPermissions(db, log, {
    roles: ['店长'],
    codes: ['member_delete'],
    addToObject(permissions) {
      addToBucket(permissions, 'menus', ['member_delete'])
    },
    leaveAll: true,
  })
}
