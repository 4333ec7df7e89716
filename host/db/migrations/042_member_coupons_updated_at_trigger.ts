import type { Connection } from '@/host/db/connection'
import { createDirtyTriggers } from './sync'

/** A coupon used here must carry a newer time than head office's copy. */
export function up(db: Connection): void {
  createDirtyTriggers(db, 'member_coupons', { stamped: true })
}
