import { sameId, type Id } from '@/common/id'
import type { Connection, Row } from '@/host/db/connection'
import { AMONG, PASS_THROUGH } from '@/host/db/syncMarks'
import { differs, FUNDS_FIELDS } from '@/host/services/sync/agreedFields'
import type { Fields } from '@/host/services/sync/fields'
import { log, orLog } from '@/host/services/sync/log'
import { noteLostChange } from '@/host/services/sync/lostChanges'
import { addUnsentLedger } from '@/host/services/sync/restored'
import { insertRow } from '@/host/services/sync/writes'
import { applier } from './applier'
import { dropNote, readNote, UNSENT } from './parked'
import {
  fieldsOf,
  findBound,
  findRow,
  isClean,
  isNews,
  mapping,
  syncedMark,
  updateRow,
  whenPresent,
  type Applier,
  type Change,
  type LocalRow,
  type PullRun,
  type Target,
} from './rows'
import { inSlices } from './slices'

const ARCHIVE_FIELDS = [
  'phone',
  'name',
  'gender',
  'birthday',
  'level',
  'status',
  'remark',
  'discount',
  'created_at',
  'updated_at',
]

const hasFunds = (member: Row) => FUNDS_FIELDS.some((name) => Number(member[name]))

const MEMBER_FIELDS = [...ARCHIVE_FIELDS, ...FUNDS_FIELDS]

const BIZ_COLS = [
  'name',
  'upgrade_amount',
  'discount',
  'privileges',
  'description',
  'sort',
  'status',
]

function withoutKey(id: unknown, { phone }: Fields): false {
  log.warn('会员下行缺 id/phone，跳过:', id, phone)
  return false
}

const memberWith = (db: Connection, id: Id) =>
  db.prepare('SELECT * FROM members WHERE id = ?').get(id)!

/** By phone; a member whose number has changed, by the cloud id if only one row has it. */
function findMember(target: Target, { data, cloudId }: Change) {
  const only = 'server_id = ? AND (SELECT COUNT(*) FROM members WHERE server_id = ?) = 1'
  return findRow(target, 'phone = ?', data.phone) ?? findRow(target, only, cloudId, cloudId)
}

/** Deleted up there and sent again by a till, a member begins anew, with version 1. */
function asNew(row: LocalRow, whyKept: unknown): LocalRow {
  const isOnlyInUse = row.local_modified === -2 && whyKept != null && whyKept !== UNSENT
  const clean = isOnlyInUse && { local_modified: 0, sync_status: 'synced' }
  return { ...row, ...clean, server_id: null, version: null }
}

function applyMember(target: Target, change: Change): boolean {
  const { run, table } = target
  const { data, version, cloudId } = change
  if (!data.phone) return withoutKey(cloudId, data)
  const found = findMember(target, change)
  const isAnew = found?.server_id != null && !sameId(found.server_id, cloudId)
  const deletion = found && readNote(target.db, 'member', String(found.server_id))
  if (isAnew && !deletion && !run.isAllTold) {
    // A later row may tell that the other one only has a new number.
    run.putOff.push({ id: cloudId, data })
    return false
  }
  const row = isAnew ? asNew(found, deletion?.reason) : found
  // One whom head office has taken from here is no double: the other till may have changed him since.
  const isNew = isAnew || (row?.server_id === null && !run.engine.agreed.lastOf(table, row.id))
  if (run.isBinding && !isNew) return false
  if (row && (row.version ?? 0) > Number(version)) {
    log.debug(`会员下行旧帧跳过: phone=${data.phone} localV=${row.version} > cloudV=${version}`)
    return false
  }
  // He isn't deleted there, or no more.
  if (deletion) dropNote(target.db, 'member', String(found.server_id))
  const archive = whenPresent(data, ARCHIVE_FIELDS)
  const funds = whenPresent(data, FUNDS_FIELDS)
  if (row && run.isRestoring && isNews(row, version) && (row.isFromBackup || !isClean(row))) {
    // By these the ledger that comes after it finds its member, and who got his old number does not.
    updateRow(target, row, { server_id: cloudId, ...whenPresent(data, ['phone']) })
    run.overtaken.push({ row, change })
    return true
  }
  if (row && isAnew && isClean(row)) {
    const own = memberWith(target.db, row.id)
    // Registered anew at the other till, he has there nothing of what he had here.
    const isOther = data.created_at != null && data.created_at !== own.created_at
    if (isOther && hasFunds(own) && differs(own, funds))
      noteLostChange(target.db, row.id, funds, own)
  }
  let isBlank = false
  if (row && !isClean(row) && !run.isRestoring && isNews(row, version)) {
    const own = memberWith(target.db, row.id)
    const isForeign = run.engine.agreed.isChangedElsewhere(table, row.id, funds)
    if (isForeign && (hasFunds(own) || hasFunds(funds))) {
      // Whoever was registered at both tills may have paid in at the other alone.
      isBlank = row.server_id === null && !hasFunds(own)
      // Else the till's own totals go up next, over those of the other till.
      const [kept, lost] = isBlank ? [funds, own] : [own, funds]
      noteLostChange(target.db, row.id, kept, lost)
    }
  }
  if (row) {
    const fields = isClean(row)
      ? { ...archive, ...funds, ...syncedMark(change) }
      : {
          ...run.engine.agreed.newsIn(table, row.id, archive),
          ...(isBlank && funds),
          ...mapping(change),
        }
    updateRow(target, row, fields)
  }
  const id =
    row?.id ??
    insertRow(target, { ...fieldsOf(target, data, MEMBER_FIELDS), ...syncedMark(change) })
  run.engine.agreed.remember(table, id, { ...archive, ...funds })
  run.writtenMembers.add(id)
  return true
}

export const members: Applier = {
  apply: applyMember,
  withoutId: (_, data) => withoutKey(data.id, data),
  failure: () => '会员下行落库失败:',
}

/** Gives a restored till its members' balances, once it has heard which of its money they hold. */
export async function settleOvertaken({
  engine,
  overtaken,
  writtenMembers,
}: PullRun): Promise<void> {
  const { db, config } = engine
  function settle({ row, change }: PullRun['overtaken'][number]) {
    const { balance } = memberWith(db, row.id)
    const fields = { ...whenPresent(change.data, MEMBER_FIELDS), ...syncedMark(change) }
    updateRow({ db, table: 'members' }, row, fields)
    // A new member's ledger waits for a cycle longer than its balance.
    const isWhole = row.server_id === null && Number(balance) === Number(change.data.balance)
    if (!isWhole) addUnsentLedger(db, row.id, config.sentLedger)
    writtenMembers.add(row.id)
  }
  await inSlices(db, overtaken, (each) =>
    orLog('会员下行落库失败:', () => db.transaction(() => settle(each))),
  )
}

/** A level is bound by its name the first time, so that the seeded ones keep their members. */
function applyLevel(target: Target, change: Change): void {
  const { data } = change
  const row =
    findBound(target, change) ??
    findRow(target, 'name = ? AND server_id IS NULL', data.name || null)
  // This table has no triggers.
  const marks = {
    ...syncedMark(change),
    local_modified: 0,
    ...whenPresent({ updated_at: change.updatedAt }, ['updated_at']),
  }
  if (row) updateRow(target, row, { ...whenPresent(data, BIZ_COLS), ...marks })
  else insertRow(target, { ...fieldsOf(target, data, BIZ_COLS), ...marks })
}

export const memberLevels: Applier = {
  ...applier(applyLevel),
  withoutId: () => log.warn('member_level 下行缺 id，跳过'),
}

const MEMBERS_AT_ONCE = 200

/** Head office names a member's level, but the cashier's discount goes by `level_id`. */
export async function assignLevels(db: Connection, memberIds: Id[]): Promise<void> {
  const namesakes = 'SELECT id FROM member_levels WHERE name = members.level'
  const assign = db.prepare(
    `UPDATE members
     SET level_id = (${namesakes} ORDER BY status DESC, server_id IS NULL, id), ${PASS_THROUGH}
     WHERE id ${AMONG} AND EXISTS (${namesakes}) AND (level_id IN (${namesakes})) IS NOT TRUE`,
  )
  const groups = Array.from({ length: Math.ceil(memberIds.length / MEMBERS_AT_ONCE) }, (_, index) =>
    memberIds.slice(index * MEMBERS_AT_ONCE, (index + 1) * MEMBERS_AT_ONCE),
  )
  await inSlices(db, groups, (ids) => assign.run(JSON.stringify(ids)))
}
