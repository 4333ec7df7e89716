/*
 * Plays the back office against the store: topping up and paying back a member's balance,
 * refunding orders by sum or by dish, and correcting stock. A step reads the rows as they stand,
 * lets the seeded dice choose, and returns a dialog whose `confirm` submits through the page's own
 * action. Where money moves, `settle` books the sum in `store.money`, apart from the application's
 * records. A refund step that finds nothing suitable resolves to undefined.
 */
import { toFen, toYuan } from '@/common/money'
import { dbQuery } from '@/ui/core/database'
import { counterPayMethods, moneyOf, type CounterPayMethod } from '@/ui/lib/members/balance'
import type { Member } from '@/ui/lib/members/memberList'
import {
  activeRechargeGiftsSql,
  matchRechargeGift,
  type RechargeGiftRule,
} from '@/ui/lib/members/recharge'
import type { InventoryRow } from '@/ui/lib/menu/inventory'
import type { Adjustment } from '@/ui/lib/menu/stock'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import {
  isPaid,
  quoteDishRefund,
  refundableLines,
  takesDishesBack,
} from '@/ui/lib/refunds/dishRefund'
import { isRefundable, refundableFen } from '@/ui/lib/refunds/orderRefund'
import { isPaidOnline } from '@/ui/lib/refunds/refundRows'
import { submitStockAdjustment } from '@/ui/pages/inventory/stockActions'
import { submitBalanceRefund, submitRecharge } from '@/ui/pages/members/moneyActions'
import { submitOrderDishRefund, submitOrderRefund } from '@/ui/pages/orders/refundActions'
import { anyParts, favourDeposits, type Step } from './step'
import type { Store } from './store'

const anyMember = ({ dice, rows }: Store) => dice.pick(rows<Member>('SELECT * FROM members'))

const anyCounterMethod = ({ dice }: Store) => dice.pick<CounterPayMethod>(['现金', '现金', '微信'])

export const recharge: Step = async (store) => {
  const member = anyMember(store)
  // From 0.01 to 300 yuan, so amounts fall below, between and above the gift thresholds 50, 150
  // and 250 in the store's fittings.
  const amount = store.dice.yuan(300)
  const payMethod = anyCounterMethod(store)
  const rules = store.rows<RechargeGiftRule>(activeRechargeGiftsSql)
  const { rule, gift } = matchRechargeGift(rules, amount)
  const payment = { fen: toFen(amount), method: counterPayMethods[payMethod] }
  return {
    // The `!` counts on a gift object even for an amount below the lowest rule; on null, `settle`
    // would throw.
    confirm: () => submitRecharge({}, member, { amount, payMethod, ...gift!, remark: '' }, rule),
    settle: () => store.money.recharge(member.id, payment, toFen(gift!.giftAmount)),
  }
}

export const refundBalance: Step = async (store) => {
  const member = anyMember(store)
  const most = toFen(moneyOf(member).principal)
  // Without principal the step must end here: `between(1, 0)` yields 1, a fen more than there is.
  if (!most) return
  const fen = store.dice.chance(0.3) ? most : store.dice.between(1, most)
  const refundMethod = anyCounterMethod(store)
  const refund = { amount: toYuan(fen), reason: '其他原因', remark: '', refundMethod }
  const payment = { fen, method: counterPayMethods[refundMethod] }
  return {
    confirm: () => submitBalanceRefund({}, member, refund),
    settle: () => store.money.refundBalance(member.id, payment),
  }
}

/** Mostly among the last few, so that refunds of both kinds meet on one order. */
function anyOrder(store: Store, offers: (order: StoredOrder) => boolean) {
  const { dice, rows } = store
  const orders = rows<StoredOrder>('SELECT * FROM orders ORDER BY updated_at DESC, id LIMIT 60')
  // Filtering comes before the cut, so even a cut to 1 leaves an order that is on offer, if there
  // is one.
  return dice.pick(favourDeposits(store, orders.filter(offers)).slice(0, dice.pick([1, 4, 60])))
}

export const refundOrder: Step = async (store) => {
  const order = anyOrder(store, isRefundable)
  if (!order) return
  const left = refundableFen(order)
  // With 0 fen left the request stays at 0, since `between(1, 0)` would ask for 1.
  const fen = !left || store.dice.chance(0.5) ? left : store.dice.between(1, left)
  const request = { fen, reason: '', paidByHand: true }
  return {
    // Anything but 'booked' counts as no success, so that its money is not settled.
    confirm: async () => (await submitOrderRefund(order, request)) === 'booked',
    settle: () => store.money.refund(order.order_no, fen),
  }
}

export const refundDishes: Step = async (store) => {
  const order = anyOrder(store, (order) => takesDishesBack(order) && !isPaidOnline(order))
  if (!order) return
  const lines = await readOrderLines(dbQuery, order.order_no)
  const dishRefund = { order, lines, parts: anyParts(store.dice, refundableLines(lines)) }
  if (!dishRefund.parts.length) return
  // Quoted as the dialog opens; `settle` books this figure even if the order changes before
  // `confirm`. For an unpaid order it is false and no money is noted.
  const shown = isPaid(order) && (await quoteDishRefund(dbQuery, dishRefund))
  return {
    confirm: () => submitOrderDishRefund(dishRefund, () => {}),
    settle() {
      if (shown) store.money.refundDishes(order.order_no, shown.refundFen)
    },
  }
}

export const adjustStock: Step = async ({ dice, rows }) => {
  // The pick has no guard, so at least one dish must have its stock counted; the fittings insert
  // four.
  const dish = dice.pick(rows<InventoryRow>('SELECT * FROM dishes WHERE stock_enabled = 1'))
  const kind = dice.pick<Adjustment>(['add', 'add', 'add', 'reduce', 'set'])
  const fields = { kind, quantity: dice.between(1, 40), reason: '' }
  return { confirm: () => submitStockAdjustment({}, dish, fields) }
}
