/*
 * Hands nine permission codes to backfillPermissions for one role. They go in as one flat list,
 * and addToObject splits them into the data and system buckets.
 */
import type { Connection } from '@/host/db/connection'
import { logOf } from './helpers'
import { addToBucket, backfillPermissions } from './permissions'

const log = logOf('039')

const dataCodes = ['view_reports', 'view_statistics', 'view_all_orders', 'export_data']
const systemCodes = [
  'view_logs',
  'manage_marketing',
  'manage_inventory',
  'manage_print',
  'manage_online_payment',
]

export function up(db: Connection): void {
  backfillPermissions(db, log, {
    roles: ['店长'],
    codes: [...dataCodes, ...systemCodes],
    addToObject(permissions) {
      addToBucket(permissions, 'data', dataCodes)
      addToBucket(permissions, 'system', systemCodes)
    },
  })
}
