import type { Id } from '@/common/id'
import type { Row } from '@/host/db/connection'
import { insertRow, now } from '@/host/services/sync/writes'
import { tillRowApplier } from './applier'
import { dropNote, isNoted } from './parked'
import {
  always,
  bindEcho,
  CLEAN,
  findBound,
  findEcho,
  findRow,
  hasNews,
  isClean,
  isFromHere,
  syncedMark,
  updateRow,
  whenPresent,
  type Applier,
  type Change,
  type LocalRow,
  type Target,
} from './rows'

const renamedOnto = (username: unknown, id: Id) =>
  `云端员工「${username}」改名撞本机同名账号（id=${id}），已跳过业务字段，请人工改名对齐`

const nameTaken = (username: unknown, state: string, id: Id) =>
  `云端下发员工「${username}」与本机${state}账号同名（id=${id}），已跳过；请在一端改名后重试`

/**
 * The row keeps its own fields, and goes up again with the cloud's version. Marked in one step it
 * would get a new time, and whoever edits the account would be refused.
 */
function bindOnly(target: Target, row: LocalRow, change: Change): void {
  updateRow(target, row, syncedMark(change))
  updateRow(target, row, { sync_status: 'pending', local_modified: 1 })
}

/** Whether the account was deleted at head office, and switched off here. */
const isSwitchedOff = (target: Target, { id }: LocalRow) =>
  !!findRow(target, `id = ? AND status = 0 AND ${isNoted('employee', 'employees')}`, id)

/**
 * Has an account that is switched off give up the name, and keep its history. Answers any other
 * account that has it.
 */
function claimName(target: Target, username: unknown, own?: LocalRow): LocalRow | undefined {
  const namesake = findRow(target, 'username = ? AND id IS NOT ?', username, own?.id)
  if (!namesake || !isSwitchedOff(target, namesake)) return namesake
  dropNote(target.db, 'employee', String(namesake.server_id))
  let left = `${username}#${namesake.id}`
  // The other till may have sent one that it has named so.
  while (findRow(target, 'username = ?', left)) left += '#'
  updateRow(target, namesake, { username: left, server_id: null, ...CLEAN })
  return undefined
}

/** Every till has every account of the store, under an id and with a lock-out of its own. */
export const employees = tillRowApplier((target, change) => {
  const { journal } = target.run.engine
  const { data } = change
  const report = (reason: string) => journal.recordFailure('pull', 'employee', 1, reason)
  const row = findBound(target, change)
  const namesake = claimName(target, data.username, row)
  const fields: Row = {
    ...always(data, { username: null, name: null, role: null, status: 1, must_change_password: 0 }),
    ...whenPresent({ ...data, password: data.password_hash }, ['password', 'permissions']),
  }
  // Whoever edits the account is refused when its time has changed.
  if (!row || hasNews(target, row, fields)) fields.updated_at = now()

  if (!namesake) {
    if (!row)
      insertRow(target, { password: '', ...fields, created_at: now(), ...syncedMark(change) })
    else if (isClean(row) || isSwitchedOff(target, row))
      updateRow(target, row, { ...fields, ...syncedMark(change) })
    else bindOnly(target, row, change)
  } else if (row) {
    bindOnly(target, row, change)
    report(renamedOnto(data.username, namesake.id))
  } else if (namesake.server_id !== null) {
    // Its deletion may come with this very pull, and the account then with the next.
    target.run.orphans.push(() => {
      const left = findRow(target, 'id = ?', namesake.id)
      return !left || isSwitchedOff(target, left)
    })
    report(nameTaken(data.username, '已同步', namesake.id))
  } else if (isFromHere(target, data)) {
    bindOnly(target, namesake, change)
  } else {
    report(nameTaken(data.username, '自建未同步', namesake.id))
  }
  // It isn't deleted there, or no more.
  if (row) dropNote(target.db, 'employee', change.cloudId)
}, '员工')

/** A shift stays on the till where it ran; all that comes back is its cloud id. */
export const shiftRecords: Applier = {
  ...tillRowApplier((target, change) => {
    const row = findBound(target, change)
    if (row) return updateRow(target, row, { version: change.version })
    const own = findEcho(target, change, 'local_shift_id')
    if (own) bindEcho(target, own, change)
  }, '交班记录'),
  failure: (_, id) => `交班记录下行处理失败 id=${id}:`,
}
