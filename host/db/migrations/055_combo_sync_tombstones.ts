/*
 * Creates the tombstone trigger for combo_packages, as 053 does for dishes.
 */
import type { Connection } from '@/host/db/connection'
import { createTombstoneTrigger } from './sync'

export function up(db: Connection): void {
  createTombstoneTrigger(db, 'combo_packages', 'combo_package')
}
