/*
 * Turns head office's online order into local rows, and later finds, settles or removes them.
 * createLocalOrder writes the order, its lines and its fees in one transaction and returns the
 * status and time it has written; undoLocalOrder deletes the order only while both still stand.
 * reconcileLocalPaidState completes an open order that was paid later. The order row and its
 * remark both take their amounts, in yuan, from paidStateOf, so they agree.
 */
import { feeApplies, feeConfigsSql, feeOf } from '@/common/fees'
import type { Id } from '@/common/id'
import { readRecord } from '@/common/json'
import { formatAmount, roundTo } from '@/common/money'
import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { textOf } from '@/host/services/sync/fields'
import { insertRow, localIdOf, now, stored } from '@/host/services/sync/writes'
import type { OnlineOrder } from './cloudOrders'
import { log } from './log'

/** The order as it was written, by which a later change is told. */
export interface WrittenOrder {
  id: Id
  status: string
  updated_at: string
}

const TYPE_LABELS = new Map<unknown, string>([
  ['DINE_IN', '在线-堂食'],
  ['TAKEAWAY', '在线-自提'],
  ['DELIVERY', '在线-外送'],
])

/** 1.005 lies just below itself in binary, and plain rounding would take it down. */
const roundHalfUp = (yuan: number) => Math.round(roundTo(yuan * 100, 6)) / 100

/**
 * Of 36.5 with 6.5 refunded, 30 counts as received. That figure is worked out for an unpaid order
 * too, where it is the amount still to collect. Another pay method than WECHAT, or a payStatus
 * below 1, leaves the order unpaid.
 */
function paidStateOf({ payMethod, payStatus, finalAmount, rejectRefundAmount }: OnlineOrder) {
  const refunded = Number(rejectRefundAmount ?? 0)
  const received = roundHalfUp(Number(finalAmount ?? 0) - refunded)
  // Text such as 面议 becomes NaN; throwing here keeps it out of the database.
  if (!Number.isFinite(received)) throw new Error('订单金额无效')
  return { paid: payMethod === 'WECHAT' && Number(payStatus) >= 1, refunded, received }
}

/** Head office's wall clock is taken for the store's. */
function payTimeOf({ paidAt }: OnlineOrder): string {
  const time = textOf(paidAt).replace('T', ' ')
  // 2030-01-01T12:00:05.123+08:00 becomes 2030-01-01 12:00:05: the fraction and the offset are cut
  // off, not converted. A missing or differently written time gives way to the present one.
  return /^\d{4}-\d\d-\d\d \d\d:\d\d/.test(time) ? time.slice(0, 19) : now()
}

/**
 * The word for the difference is used for paid orders only. An unpaid order without a refund has
 * an empty note.
 */
function paymentNote(order: OnlineOrder, difference: string): string {
  const { paid, refunded, received } = paidStateOf(order)
  const [back, kept] = [formatAmount(refunded), formatAmount(received)]
  if (!paid) return refunded > 0 ? `部分拒退差额 ¥${back} 已核减，到店实收 ¥${kept}` : ''
  return `线上已收款 ¥${kept}${refunded > 0 ? `（${difference} ¥${back} 已线上退回）` : ''}`
}

/**
 * Empty parts are filtered out before joining, so they leave no double spaces. The customer's name
 * appears only together with a phone number.
 */
const remarkOf = (order: OnlineOrder, operatorName?: string) =>
  [
    `[${TYPE_LABELS.get(order.orderType) ?? '在线订单'}]`,
    order.customerPhone && `${order.customerName ?? ''}${order.customerPhone}`,
    order.deliveryAddress && `地址:${order.deliveryAddress}`,
    order.remark,
    paymentNote(order, '部分退款差额'),
    operatorName && `接单:${operatorName}`,
  ]
    .filter(Boolean)
    .join(' ')

/**
 * Table and column become part of the SQL text, so they must be fixed names from the code; only
 * the value is bound. An empty value is bound as NULL, which equals nothing, so a missing phone or
 * table name finds no row.
 */
function idWhere(db: Connection, table: string, column: string, value: unknown): Id | null {
  const sql = `SELECT id FROM ${table} WHERE ${column} = ?`
  return db.prepare(sql).get<{ id: Id }>(stored(value || null))?.id ?? null
}

export const findLocalOrder = (db: Connection, orderNo: string): Id | null =>
  idWhere(db, 'orders', 'order_no', orderNo)

/**
 * The cloud id goes before the phone. An order without a memberId gets no member, even if its
 * phone is known here.
 */
const memberOf = (db: Connection, { memberId, customerPhone }: OnlineOrder) =>
  memberId
    ? (localIdOf(db, 'members', memberId) ?? idWhere(db, 'members', 'phone', customerPhone))
    : null

type OfOrder = { order_id: Id; order_no: SqlValue }

function insertLines(db: Connection, { items }: OnlineOrder, ofOrder: OfOrder): void {
  // Items that are not a list count as no lines.
  for (const line of Array.isArray(items) ? items.map(readRecord) : []) {
    // A dish unknown here gets the id 0 and is marked temporary, while its name and price are
    // still taken from the order.
    const dish_id = localIdOf(db, 'dishes', line.dishId) ?? 0
    insertRow(
      { db, table: 'order_items' },
      {
        ...ofOrder,
        dish_id,
        dish_name: stored(line.dishName),
        spec_name: stored(line.specInfo || null),
        price: stored(line.price),
        quantity: stored(line.quantity),
        subtotal: stored(line.subtotal),
        is_temp: dish_id === 0 ? 1 : 0,
        remark: stored(line.remark || null),
      },
    )
  }
}

/** A record of the fees in force; the amount to pay stays head office's. */
function insertFees(db: Connection, order: OnlineOrder, ofOrder: OfOrder, guests: number): void {
  // Any type other than DINE_IN, a missing one included, is charged as takeout.
  const scope = order.orderType === 'DINE_IN' ? 'dine_in' : 'takeout'
  const subtotal = Number(order.originalAmount ?? 0)
  // apply_to only selects the fee; it is taken out because the rest of the rule is spread into the
  // inserted row.
  for (const { apply_to, ...rule } of db.prepare(feeConfigsSql).all()) {
    if (!feeApplies({ apply_to }, scope)) continue
    // Five percent of a subtotal of 20.1 is 1.005 and is written as 1.01. A fee of 2 per guest for
    // 3 guests is 6, with 3 as its base.
    const [amount, base_amount] = feeOf(rule.fee_type, Number(rule.config_amount), subtotal, guests)
    const fee = { ...ofOrder, ...rule, amount: roundHalfUp(amount), base_amount }
    insertRow({ db, table: 'order_additional_fees' }, fee)
  }
}

/** A paid order is complete at once; an unpaid one waits for the ordinary checkout. */
export function createLocalOrder(
  db: Connection,
  order: OnlineOrder,
  operatorName?: string,
): WrittenOrder {
  // Worked out before the transaction, so an invalid amount fails before anything is written.
  const { paid, received } = paidStateOf(order)
  // A missing, zero or unreadable count becomes one guest.
  const guests = Number(order.guestCount) || 1
  const order_no = stored(order.orderNo)
  // The same time goes into the row and back to the caller. A second call of now() could differ,
  // and the undo would no longer recognise its own order.
  const state = { status: paid ? 'completed' : 'pending', updated_at: now() }
  // If a line or a fee fails, the order row is rolled back too, so no order is left with half its
  // lines.
  const id = db.transaction(() => {
    const order_id = insertRow(
      { db, table: 'orders' },
      {
        order_no,
        table_id: idWhere(db, 'tables', 'number', order.tableName),
        member_id: memberOf(db, order),
        guest_count: guests,
        original_amount: stored(order.originalAmount),
        discount_amount: stored(order.discountAmount) ?? 0,
        service_fee: stored(order.deliveryFee) ?? 0,
        final_amount: received,
        received_amount: paid ? received : 0,
        pay_method: paid ? 'wechat' : null,
        pay_time: paid ? payTimeOf(order) : null,
        remark: remarkOf(order, operatorName),
        order_time: state.updated_at,
        ...state,
      },
    )
    insertLines(db, order, { order_id, order_no })
    insertFees(db, order, { order_id, order_no }, guests)
    return order_id
  })
  log.info(`本地订单已创建: ${order_no} -> #${id}`)
  return { id, ...state }
}

/** False when the order has been worked on since: it may be a sale by now. */
export function undoLocalOrder(db: Connection, { id, status, updated_at }: WrittenOrder): boolean {
  // Its lines and fees go with it.
  const sql = 'DELETE FROM orders WHERE id = ? AND status = ? AND updated_at = ?'
  if (db.prepare(sql).run(id, status, updated_at).changes > 0) return true
  // An order that is already gone counts as undone; one that still exists has been changed and
  // stays.
  return idWhere(db, 'orders', 'id', id) === null
}

/** Completes an open order whose guest has paid online since it was written. */
export function reconcileLocalPaidState(db: Connection, orderNo: string, order: OnlineOrder): void {
  const { paid, received } = paidStateOf(order)
  if (!paid) return
  // Only an open order is matched, so a repeated call changes nothing and adds no second note. The
  // note follows the old remark after a space; a NULL remark makes the COALESCE yield an empty
  // text, and the note stands alone.
  const { changes } = db
    .prepare(
      `UPDATE orders
       SET status = 'completed', pay_method = 'wechat', final_amount = ?, received_amount = ?,
         pay_time = ?, remark = COALESCE(remark || ' ', '') || ?, updated_at = ?
       WHERE order_no = ? AND status IN ('pending', 'confirmed', 0)`,
    )
    .run(received, received, payTimeOf(order), paymentNote(order, '差额'), now(), orderNo)
  if (changes > 0) log.info(`本地单支付态追平: ${orderNo} -> completed/wechat 实收 ¥${received}`)
}
