import { ARCHIVED_COUPON } from '@/common/couponNo'
import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import type { Fields } from '@/host/services/sync/fields'
import { insertRow, localIdOf, now, stored } from '@/host/services/sync/writes'
import { tillRowApplier } from './applier'
import {
  always,
  bindEcho,
  CLEAN,
  findBound,
  findEcho,
  findRow,
  isFromHere,
  MissingParent,
  syncedMark,
  updateUnlessDirty,
  whenPresent,
} from './rows'

/* Coupons, gifts and transactions. None of them moves a balance: that comes with the member. */

const COUPON_FACE = [
  'coupon_no',
  'coupon_name',
  'coupon_type',
  'discount_value',
  'condition_amount',
  'stackable',
]

function missingMember(db: Connection, subject: string, { member_id }: Fields): never {
  const reason = `${subject} 的会员尚未下行（云端 member_id=${member_id}），跳过待下轮`
  throw new MissingParent(reason, () => localIdOf(db, 'members', member_id) !== null)
}

const stateOf = (data: Fields) =>
  always(data, { status: 0, expire_at: null, used_at: null, updated_at: now() })

/** Templates are never pushed, so one that another till made does not arrive. */
const archiveTemplate = (db: Connection, data: Fields): Id =>
  insertRow(
    { db, table: 'coupons' },
    {
      name: `${ARCHIVED_COUPON}${data.coupon_id ?? '?'}`,
      type: stored(data.coupon_type) || 'amount',
      ...always(data, { discount_value: 0, condition_amount: 0, stackable: 0 }),
      status: 0,
      server_id: stored(data.coupon_id),
      ...CLEAN,
    },
  )

export const memberCoupons = tillRowApplier((target, change) => {
  const { db } = target
  const { data, cloudId } = change
  const fields = { ...whenPresent(data, COUPON_FACE), ...stateOf(data) }
  const row = findBound(target, change)
  if (row) return updateUnlessDirty(target, row, change, fields)
  const own = findRow(target, 'coupon_no = ?', data.coupon_no)
  if (own?.isFromBackup) return updateUnlessDirty(target, own, change, fields)
  if (own) return bindEcho(target, own, change)
  insertRow(target, {
    member_id:
      localIdOf(db, 'members', data.member_id) ??
      missingMember(db, `券 ${data.coupon_no || cloudId}`, data),
    coupon_id: localIdOf(db, 'coupons', data.coupon_id) ?? archiveTemplate(db, data),
    ...fields,
    created_at: now(),
    ...syncedMark(change),
  })
}, '会员券')

export const memberGifts = tillRowApplier((target, change) => {
  const { db } = target
  const { data, cloudId } = change
  const fields = {
    ...whenPresent(data, ['gift_type', 'gift_value', 'source', 'remark']),
    ...(data.gift_name ? { gift_name: stored(data.gift_name) } : {}),
    ...stateOf(data),
  }
  const row = findBound(target, change)
  if (row) return updateUnlessDirty(target, row, change, fields)

  const member_id =
    localIdOf(db, 'members', data.member_id) ??
    // Frames of an older form carry the till's own id of the member.
    db.prepare('SELECT id FROM members WHERE id = ?').get(stored(data.member_id))?.id ??
    missingMember(db, `赠品 ${cloudId}`, data)
  const echo = findEcho(target, change, 'local_gift_id')
  // Another till's gift may equal one that waits here to go up itself.
  const isKnownMaker = data.device_no != null && target.run.engine.config.deviceNo !== null
  const alike = 'member_id = ? AND gift_type = ? AND gift_value IS ? AND server_id IS NULL'
  const own =
    echo?.server_id === null || (isKnownMaker && !isFromHere(target, data))
      ? echo
      : findRow(target, alike, member_id, data.gift_type, data.gift_value)
  if (own) return updateUnlessDirty(target, own, change, fields)
  insertRow(target, {
    member_id,
    gift_name: '',
    ...fields,
    created_at: now(),
    ...syncedMark(change),
  })
}, '会员赠品')

export const memberTransactions = tillRowApplier((target, change) => {
  const { db } = target
  const { data, cloudId } = change
  const fields = always(data, {
    amount: null,
    balance: null,
    points: null,
    pay_method: null,
    gift_amount: null,
    transaction_no: null,
    remark: null,
    updated_at: now(),
  })
  const row = findBound(target, change)
  if (row)
    return updateUnlessDirty(target, row, change, { ...whenPresent(data, ['type']), ...fields })
  const own =
    findEcho(target, change, 'local_transaction_id') ??
    findRow(target, 'transaction_no = ?', data.transaction_no)
  if (own) return bindEcho(target, own, change)
  insertRow(target, {
    member_id:
      localIdOf(db, 'members', data.member_id) ??
      missingMember(db, `流水 ${data.transaction_no || cloudId}`, data),
    employee_id: localIdOf(db, 'employees', data.employee_id),
    ...always(data, { type: 'consume', order_id: null, created_at: now() }),
    ...fields,
    ...syncedMark(change),
  })
}, '会员流水')
