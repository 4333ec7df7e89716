/*
 * Hands points_exchange to backfillPermissions for two roles.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('051')

export function up(db: Connection): void {
  backfillPermissions(db, log, {
    roles: ['店长', '收银员'],
    codes: ['points_exchange'],
    addToObject(permissions) {
      // The data bucket is used just when it is an array and member is not; otherwise the code
      // goes under member.
      const inData = !Array.isArray(permissions.member) && Array.isArray(permissions.data)
      addToBucket(permissions, inData ? 'data' : 'member', ['points_exchange'])
    },
  })
}
