import { drawCustomerNo, drawnCustomerNo } from '@/common/customerNo'
import type { Id } from '@/common/id'
import { roundTo, toFen, toYuan } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { memberRate } from '@/ui/lib/members/members'
import { noteKitchenTicket, orderAllDishes } from '@/ui/lib/orders/kitchenRecord'
import {
  buildCartItemStatements,
  deleteMissingLines,
  takenMessage,
  toStoredRate,
  writeOrderFees,
} from '@/ui/lib/orders/orderRows'
import { orderDiscountFen } from '@/ui/lib/pricing/orderAmounts'
import {
  hasKeptPrice,
  priceCart,
  pricedCartKey,
  type CartPrice,
  type PricingRules,
} from '@/ui/lib/pricing/priceCart'
import { guestsOf } from '@/ui/lib/pricing/pricedCart'
import {
  insertInto,
  isOpenSql,
  mustChangeRow,
  presentMemberId,
  updateRows,
  type SqlExpression,
  type SqlRow,
} from '@/ui/lib/sql'
import { markTableOccupiedStatement, releaseTableOfOrder } from '@/ui/lib/tables/tableStatus'
import { emptyCart, endWithLastDish, type CartState, type ResumedOrder } from './cart'
import { followFreeOrder } from './freeOrder'
import { orderFace } from './orderFace'

/** Why the cart can't be placed or paid yet, or null. */
export function findMissingChoice(cart: CartState): string | null {
  if (!cart.cartItems.length) return '点菜单为空'
  return cart.orderMode === 'dine_in' && !cart.currentTable ? '请先选择桌台' : null
}

/** Only the checkout takes a coupon or points, so that none is reduced and kept, or used twice. */
const withoutCheckoutReductions = (cart: CartState): CartState => ({
  ...cart,
  selectedCoupon: null,
  pointsDeductionEnabled: false,
})

/** The price at which a cart is placed or held. */
export const priceToStore = (cart: CartState, rules: PricingRules): CartPrice =>
  priceCart(withoutCheckoutReductions(cart), rules)

/** Told after placing or holding a cart that had one of them chosen. */
export const postponedReductionNotice = (cart: CartState): string | null =>
  cart.selectedCoupon || cart.pointsDeductionEnabled
    ? '优惠券和积分抵扣在结账时使用：请到 收银台 → 取单，重新选择后再结账'
    : null

export interface StoredCart {
  cart: CartState
  rules: PricingRules
  /** The number of the order taken back, or a new one. */
  orderNo: string
  /** Local time text. */
  now: string
  operatorId: Id | null
}

/**
 * The reduction that an order stores: that of its rate, since promotions have rows of their own. An
 * order from outside keeps the plain amount with which it came.
 */
export const storedDiscount = (cart: CartState, price: CartPrice): number =>
  hasKeptPrice(cart)
    ? price.discountAmount
    : toYuan(
        orderDiscountFen(toFen(price.marketingEligibleAmount), toStoredRate(cart.discountRate)),
      )

function orderColumns(order: StoredCart, price: CartPrice, status: string): SqlRow {
  const cart = withoutCheckoutReductions(order.cart)
  return {
    table_id: cart.currentTable?.id ?? null,
    member_id: presentMemberId(cart.currentMember?.id),
    guest_count: guestsOf(cart),
    original_amount: roundTo(price.originalAmount),
    discount_rate: toStoredRate(cart.discountRate),
    discount_amount: storedDiscount(cart, price),
    service_fee: roundTo(price.serviceFeeAmount),
    wipe_zero_amount: roundTo(cart.wipeZeroAmount),
    final_amount: roundTo(price.finalAmount),
    pay_method: cart.isFreeOrder ? 'free' : null,
    status,
    order_time: cart.orderTime ?? order.now,
    updated_at: order.now,
  }
}

/** The open order as the cart took it: changed elsewhere since, it must be left alone. */
const asTaken = ({ resumedOrderNo, resumedUpdatedAt: known }: CartState) => ({
  sql: `order_no = ? AND ${isOpenSql} AND (? IS NULL OR updated_at = ?)`,
  params: [resumedOrderNo, known, known],
})

function storeOrder(order: StoredCart, status: string, changedMessage: string): GuardedStatement[] {
  const { cart, orderNo, operatorId } = order
  const price = priceToStore(cart, order.rules)
  const columns = orderColumns(order, price, status)
  const linesAndFees = [
    ...buildCartItemStatements(orderNo, cart.cartItems),
    ...writeOrderFees(orderNo, cart.cartItems, price.additionalFees),
  ]
  if (!cart.resumedOrderNo) {
    return [
      insertInto('orders', {
        order_no: orderNo,
        ...columns,
        operator_id: operatorId,
        employee_id: operatorId,
      }),
      ...linesAndFees,
    ]
  }
  return [
    releaseTableOfOrder(orderNo, cart.currentTable?.id),
    mustChangeRow(
      updateRows(
        'orders',
        { ...columns, was_placed: { sql: "was_placed OR status = 'confirmed'" } },
        asTaken(cart),
      ),
      changedMessage,
    ),
    deleteMissingLines(orderNo, cart.cartItems),
    ...linesAndFees,
  ]
}

/** A takeaway order is cooked, and its guest called, whether it is paid or not. */
function takeCustomerNo({ cart, orderNo, now }: StoredCart): GuardedStatement[] {
  if (cart.currentTable || cart.resumedCustomerNo) return []
  const type = cart.currentMember ? 'member' : 'walk_in'
  return [
    ...drawCustomerNo(type, now.slice(0, 10)),
    {
      sql: `UPDATE orders SET customer_no = ${drawnCustomerNo(type).customerNo} WHERE order_no = ?`,
      params: [orderNo],
    },
  ]
}

export const placeOrderStatements = (order: StoredCart): GuardedStatement[] => [
  ...storeOrder(order, 'confirmed', takenMessage),
  ...takeCustomerNo(order),
  ...(order.cart.currentTable ? [markTableOccupiedStatement(order.cart.currentTable.id)] : []),
  ...orderAllDishes(order.orderNo),
]

/** Of an order that was placed, the kitchen hears also when it is held again. */
export const holdOrderStatements = (order: StoredCart): GuardedStatement[] => [
  ...storeOrder(order, 'pending', '该挂单已在其他窗口被取用或修改，请刷新挂单列表'),
  noteKitchenTicket(order.orderNo),
]

/** The answer when the order was closed or changed elsewhere: it stays, and the cart lets go of it. */
export const clearedTooLateMessage = '订单状态已变化（可能已结账），无法清空'

const deleteOrder = (
  orderNo: string,
  condition: SqlExpression,
  errorMessage: string,
): GuardedStatement[] => [
  releaseTableOfOrder(orderNo),
  {
    sql: `DELETE FROM orders WHERE ${condition.sql}`,
    params: condition.params,
    minChanges: 1,
    errorMessage,
  },
  { sql: 'DELETE FROM order_items WHERE order_no = ?', params: [orderNo] },
]

export const clearOrderStatements = (orderNo: string, cart: CartState): GuardedStatement[] =>
  deleteOrder(orderNo, asTaken(cart), clearedTooLateMessage)

/** An order that was placed and then held still has its table, which must not stay taken. */
export const deleteHeldOrderStatements = (orderNo: string): GuardedStatement[] =>
  deleteOrder(
    orderNo,
    { sql: `order_no = ? AND status = 'pending'`, params: [orderNo] },
    '订单已下单或已在其他窗口被处理',
  )

/** Binds the cart to an open order. What belonged to the guest before goes. */
export function resumeOrder(cart: CartState, order: ResumedOrder): void {
  Object.assign(cart, emptyCart(), {
    cartItems: order.items,
    orderMode: order.table ? 'dine_in' : 'takeout',
    currentTable: order.table,
    currentMember: order.member,
    guestCount: order.guestCount || 1,
    discountRate: order.discountRate,
    // An order does not say where its rate came from.
    memberDiscountApplied: !!order.member && order.discountRate === memberRate(order.member),
    wipeZeroAmount: order.wipeZero,
    isFreeOrder: !!order.isFreeOrder,
    isFreeAsTaken: !!order.isFreeOrder,
    orderTime: order.orderTime ?? null,
    resumedOrderNo: order.orderNo,
    resumedOrderId: order.orderId,
    resumedUpdatedAt: order.updatedAt ?? null,
    resumedOrderStatus: order.orderStatus,
    resumedCustomerNo: order.customerNo ?? null,
    resumedIsPlaced: !!order.isPlaced,
    frozenFees: order.frozenFees ?? [],
  })
  if (!order.items.length) endWithLastDish(cart)
  cart.resumedFace = orderFace(cart)
  cart.fullGiftId = cart.resumedFace.fullGift ?? null
  if (order.storedAmounts) {
    cart.keptAmounts = { ...order.storedAmounts, pricedCart: pricedCartKey(cart) }
  }
  if (order.reduction) {
    const { currentMember, discountRate, orderTime } = cart
    const cartItems = order.items.map((line) => ({ ...line }))
    // Frozen, it costs the live price no watching.
    cart.told = Object.freeze({
      reduction: order.reduction,
      order: { cartItems, currentMember, discountRate, orderTime },
    })
  }
  followFreeOrder(cart)
}
