/*
 * Lists what a member can get for points and builds the SQL that carries out one exchange. Both
 * halves rest on `offers`: the listing reads it, and the insert of the record selects from it
 * again, so status, dates and limits are checked anew when the exchange runs. The statements that
 * follow take the stock and the points, post the ledger entry and hand over the coupon or gift.
 * They belong in one transaction, as a guard that fails late would otherwise leave the earlier
 * changes behind.
 */
import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { formatLocalDate, formatLocalDateTime } from '@/common/time'
import { namedSql } from '@/ui/lib/headOffice'
import { readRow, readRows } from '@/ui/lib/read'
import {
  insertInto,
  mustChangeRow,
  passThroughSql,
  updateRows,
  type SqlExpression,
} from '@/ui/lib/sql'
import { ledgerEntry, type Booking } from './balance'
import { issueCoupons } from './coupons'
import { admitsLevel, readLevels, type LevelLimited } from './levels'

/** A row of `points_exchange_items`, with how often it was taken. */
export interface ExchangeItem extends LevelLimited {
  id: Id
  name: string
  description: string | null
  type: 'coupon' | 'gift'
  points_required: number
  original_price: number | null
  /** -1 never runs out. */
  stock: number
  /** 0 is no limit. */
  limit_per_member: number
  /**
   * Shared by all members together, as `today_count` isn't narrowed to one member; 0 is no limit
   * here too.
   */
  limit_per_day: number
  my_count: number
  today_count: number
}

/** The items on offer that day; those at -2 were deleted at head office. Cancelled records are 4. */
const offers = (memberId: Id, day: string): SqlExpression => ({
  sql: `SELECT i.*,
          (SELECT COUNT(*) FROM points_exchange_records
           WHERE +item_id = i.id AND status <> 4 AND member_id = ?) AS my_count,
          (SELECT COUNT(*) FROM points_exchange_records
           WHERE item_id = i.id AND status <> 4 AND created_at BETWEEN ? AND ?) AS today_count
        FROM points_exchange_items i
        WHERE status = 1 AND local_modified IS NOT -2 AND type IN ('coupon', 'gift')
          AND (COALESCE(start_date, '') = '' OR date(start_date) <= ?)
          AND (COALESCE(end_date, '') = '' OR date(end_date) >= ?)`,
  params: [memberId, day, `${day}~`, day, day],
})

/** What the member may choose from, and the points to pay with. */
export async function loadExchangeItems(query: QueryRows, memberId: Id, now = new Date()) {
  // The day goes in as text such as `2026-03-05`. Records between that and `2026-03-05~` count as
  // the day's, because `~` sorts after the space that precedes the time.
  const { sql, params } = offers(memberId, formatLocalDate(now))
  const [items, levels, member] = await Promise.all([
    readRows<ExchangeItem>(query, `${sql} ORDER BY sort_order DESC, id DESC`, params),
    readLevels(query),
    readRow<{ points: number | null; level_id: Id | null }>(
      query,
      'SELECT points, level_id FROM members WHERE id = ?',
      [memberId],
    ),
  ])
  // A member who isn't found counts as having 0 points and no level, so items without a level
  // limit are still listed.
  return {
    points: member?.points ?? 0,
    items: items.filter((item) => admitsLevel(item, member?.level_id, levels)),
  }
}

/** The first reason for which the item can't be had. */
export function exchangeObstacle(item: ExchangeItem, points: number): string | null {
  if (points < item.points_required) return '积分不足'
  // Without the test for -1, an endless stock would read as sold out.
  if (item.stock !== -1 && item.stock < 1) return '已兑完'
  // The count holds finished exchanges only: with a limit of 2, a `my_count` of 1 still passes and
  // 2 is refused.
  if (item.limit_per_member > 0 && item.my_count >= item.limit_per_member) return '已达限兑'
  if (item.limit_per_day > 0 && item.today_count >= item.limit_per_day) return '今日已罄'
  return null
}

/** An exchange's number stands in its remark only. */
export async function isExchanged(query: QueryRows, memberId: Id, no: string): Promise<boolean> {
  // `instr` gives the place of the number in the remark, or 0, which is false. The lookup
  // therefore depends on `exchangeStatements` writing the number into the remark.
  const sql = 'SELECT 1 FROM points_exchange_records WHERE member_id = ? AND instr(remark, ?)'
  return !!(await readRow(query, sql, [memberId, no]))
}

/**
 * Inserts by selecting from the current offers, so an item that is withdrawn, out of date or at
 * its limit yields no row, and `mustChangeRow` in the caller turns that into an error. Name, type
 * and points come from the row as it is now, not from the `item` passed in.
 */
function recordExchange({ memberId, at }: Booking, item: ExchangeItem, remark: string) {
  const now = formatLocalDateTime(at)
  // The placeholders of `offers` stand inside the subquery, ahead of `id = ?`, so its parameters
  // must come before `item.id`.
  const { sql, params = [] } = offers(memberId, formatLocalDate(at))
  return insertInto(
    'points_exchange_records',
    {
      member_id: memberId,
      item_id: { sql: 'id' },
      item_name: { sql: 'name' },
      item_type: { sql: 'type' },
      points_used: { sql: 'points_required' },
      quantity: 1,
      status: 1,
      remark,
      created_at: now,
      updated_at: now,
    },
    {
      sql: `FROM (${sql}) WHERE id = ?
              AND (COALESCE(limit_per_member, 0) <= 0 OR my_count < limit_per_member)
              AND (COALESCE(limit_per_day, 0) <= 0 OR today_count < limit_per_day)`,
      params: [...params, item.id],
    },
  )
}

/** Items are never pushed: marked as changed, one would take no later price from head office. */
const takeFromStock = (item: ExchangeItem, now: string) =>
  updateRows(
    'points_exchange_items',
    {
      stock: { sql: 'CASE stock WHEN -1 THEN -1 ELSE stock - 1 END' },
      exchanged_count: { sql: 'COALESCE(exchanged_count, 0) + 1' },
      updated_at: now,
      local_modified: { sql: passThroughSql },
    },
    { sql: 'id = ? AND (stock = -1 OR stock >= 1)', params: [item.id] },
  )

/**
 * Finds the local coupon that an item's `type_id` means. For an item with a `server_id`, a coupon
 * with that number as its `server_id` wins over one that merely has it as its own id.
 */
export const couponOfItemSql = namedSql('id', 'coupons', 'points_exchange_items', 'type_id')

/**
 * Copies the coupon from its template, then writes the new coupon's id into the exchange record.
 * Nothing may be inserted between the two, since `last_insert_rowid()` refers to the latest insert
 * on the connection. The record is found by its remark, so `recordExchange` must have run with the
 * same text. A template whose `valid_days` isn't above 0 falls through the CASE to NULL, a coupon
 * without expiry.
 */
const giveCoupon = (memberId: Id, item: ExchangeItem, remark: string, now: string) => [
  ...issueCoupons(
    {
      id: { sql: 'id' },
      name: { sql: 'name' },
      type: { sql: 'type' },
      discount_value: { sql: 'discount_value' },
      condition_amount: { sql: 'condition_amount' },
      stackable: { sql: 'COALESCE(stackable, 0)' },
    },
    {
      member_id: memberId,
      expire_at: {
        sql: "CASE WHEN valid_days > 0 THEN datetime(?, '+' || valid_days || ' days') END",
        params: [now],
      },
    },
    {
      source: {
        sql: `FROM coupons
              WHERE id = (SELECT ${couponOfItemSql} FROM points_exchange_items WHERE id = ?)`,
        params: [item.id],
      },
      minChanges: 1,
      errorMessage: '券模板不存在或已删除，兑换失败',
    },
  ),
  mustChangeRow(
    updateRows(
      'points_exchange_records',
      { coupon_id: { sql: 'last_insert_rowid()' } },
      { sql: 'member_id = ? AND remark = ?', params: [memberId, remark] },
    ),
    '兑换记录回写失败',
  ),
]

/**
 * Takes the same parameters as `giveCoupon`, so that the caller can pick either by the item's
 * type. The gift keeps name, description and points of the item as it was loaded.
 */
const giveGift = (memberId: Id, item: ExchangeItem, remark: string, now: string) => [
  mustChangeRow(
    insertInto('member_gifts', {
      member_id: memberId,
      gift_type: 'item',
      gift_name: item.name,
      gift_value: JSON.stringify({
        description: item.description ?? '',
        points: item.points_required,
      }),
      source: 'points_exchange',
      status: 0,
      remark,
      created_at: now,
    }),
    '礼品入账失败',
  ),
]

/**
 * The record comes first: its limits count the records already there, and the coupon step later
 * looks it up. A withdrawn item is thus reported as such before stock or points are tried.
 */
export function exchangeStatements(booking: Booking, item: ExchangeItem): GuardedStatement[] {
  const { memberId, no } = booking
  const now = formatLocalDateTime(booking.at)
  const price = item.points_required
  // One text for record, ledger and coupon or gift; it ties them together, and `giveCoupon` and
  // `isExchanged` search by it.
  const remark = `积分兑换-${item.name}（${no}）`
  return [
    mustChangeRow(
      recordExchange(booking, item, remark),
      '兑换失败：商品已下架、已过有效期或超出限兑次数',
    ),
    mustChangeRow(takeFromStock(item, now), '兑换失败：库存不足'),
    mustChangeRow(
      updateRows(
        'members',
        { points: { sql: 'COALESCE(points, 0) - ?', params: [price] }, updated_at: now },
        { sql: 'id = ? AND status = 1 AND COALESCE(points, 0) >= ?', params: [memberId, price] },
      ),
      '积分不足或会员已注销，兑换失败',
    ),
    ledgerEntry(
      booking,
      { type: 'points_deduct', amount: 0, points: -price, remark },
      { sql: 'id = ?', params: [memberId] },
      '积分台账记账失败',
    ),
    ...(item.type === 'coupon' ? giveCoupon : giveGift)(memberId, item, remark, now),
  ]
}
