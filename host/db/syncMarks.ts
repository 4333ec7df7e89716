/*
 * A row's `local_modified`: 0 clean, 1 changed here, 2 being pushed, 3 the same as 1 or 2 in a
 * backup that was restored, -2 parked. The tables'
 * triggers turn a written -1 into 0, and take every write that leaves the mark as it was for a
 * change made here, so no mark may be written over itself.
 */

/** That the row waits to go up. The partial indexes serve only these very words. */
export const isDue = (row: string): string =>
  `(${row}.local_modified IN (1, 2) OR ${row}.sync_status = 'pending')`

export const SYNCED = "local_modified = -1, sync_status = 'synced'"
export const DIRTY = "local_modified = 1, sync_status = 'pending'"
export const FROM_BACKUP = 3
export const PARKED = "local_modified = -2, sync_status = 'conflict'"

/** For a write that head office need not hear of: a clean row stays clean. */
export const PASS_THROUGH =
  'local_modified = CASE local_modified WHEN 0 THEN -1 ELSE local_modified END'

/** Any number of exact ids as the one parameter `JSON.stringify(ids)`. */
export const AMONG = 'IN (SELECT value FROM json_each(?))'
