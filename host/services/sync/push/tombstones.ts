import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { AMONG } from '@/host/db/syncMarks'
import type { PushedType } from '@/host/services/sync/dataTypes'
import type { Engine } from '@/host/services/sync/engine'
import { orLog } from '@/host/services/sync/log'
import { idsOf, isOwnershipRefusal, type Conflict } from './conflicts'
import type { Outgoing } from './frames'

/** The types whose deletions head office is told of. */
export const TOMBSTONE_TYPES: PushedType[] = ['dish', 'combo_package']

const WAITING = "sync_status = 'pending' AND server_id IS NOT NULL"

export const hasTombstones = (db: Connection): boolean =>
  db.prepare(`SELECT 1 FROM sync_tombstones WHERE ${WAITING}`).get() !== undefined

export function collectTombstones(db: Connection, type: PushedType, limit: number): Outgoing[] {
  const tombstones = db
    .prepare(
      `SELECT id, server_id, deleted_at FROM sync_tombstones
       WHERE data_type = ? AND ${WAITING}
       ORDER BY deleted_at, id LIMIT ?`,
    )
    .all<{ id: number; server_id: string; deleted_at: string }>(type, limit)
  db.prepare(`UPDATE sync_tombstones SET sync_status = 'pushing' WHERE id ${AMONG}`).run(
    JSON.stringify(tombstones.map(({ id }) => id)),
  )
  return tombstones.map(({ server_id, deleted_at }) => ({
    frame: { id: server_id, operation: 'DELETE', data: {}, version: null, updatedAt: deleted_at },
  }))
}

export function restoreTombstones(db: Connection): void {
  orLog('恢复推送中墓碑失败:', () =>
    db
      .prepare("UPDATE sync_tombstones SET sync_status = 'pending' WHERE sync_status = 'pushing'")
      .run(),
  )
}

/** Those sent that no conflict names are done with, unless the reply leaves that in doubt. */
export function reconcileTombstones(
  { db, journal }: Engine,
  type: PushedType,
  sent: Outgoing[],
  conflicts: Conflict[],
  inDoubt: boolean,
): void {
  const pushing = "data_type = ? AND sync_status = 'pushing'"
  const settle = (change: string, cloudIds: Id[]) =>
    db
      .prepare(`${change} WHERE ${pushing} AND server_id ${AMONG}`)
      .run(type, JSON.stringify(cloudIds)).changes
  const turn = (status: string) => `UPDATE sync_tombstones SET sync_status = '${status}'`
  const parked = orLog(inDoubt ? '恢复未覆盖类型墓碑失败:' : `墓碑清算失败 ${type}:`, () =>
    db.transaction(() => {
      const refused = settle(turn('conflict'), idsOf(conflicts.filter(isOwnershipRefusal)))
      settle(turn('pending'), idsOf(conflicts))
      settle(
        inDoubt ? turn('pending') : 'DELETE FROM sync_tombstones',
        sent.map(({ frame }) => frame.id),
      )
      return refused
    }),
  )
  if (!parked) return
  const kind = type === 'dish' ? '菜品' : '套餐'
  const reason = `${kind}删除被云端归属拒绝（全局数据删除需总部处理），墓碑已标记冲突不再重推`
  journal.recordFailure('push', type, parked, reason)
}
