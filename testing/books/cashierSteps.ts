/*
 * Plays a cashier at random: the store's dice decide what goes into a cart, who the guest is and
 * how the bill is paid, while the application's own cart and checkout code does the work. A step
 * first makes a cart, new or from an open order, and then returns a dialog. Its `confirm` carries
 * the step out in the application and tells whether it succeeded. Where a bill is paid, `settle`
 * then notes the same sale in `money`, so that the books can be compared with it. Storing or
 * deleting an order has no `settle`. Without an open order to resume, a step returns nothing.
 */
import type { Id } from '@/common/id'
import { toFen } from '@/common/money'
import type { CheckoutRequest } from '@/ui/components/checkout/request'
import { useCheckout } from '@/ui/components/checkout/useCheckout'
import { dbQuery } from '@/ui/core/database'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import { clearOrderStatements } from '@/ui/lib/cart/storedCart'
import { loadMemberCoupons } from '@/ui/lib/marketing/promotions'
import type { CartMember } from '@/ui/lib/members/members'
import type { Combo } from '@/ui/lib/menu/dishes'
import type { PayMethod } from '@/ui/lib/payMethods'
import { readTables } from '@/ui/lib/tables/table'
import { readOpenOrders } from '@/ui/lib/tables/tableOrders'
import { checkoutRequest } from '@/ui/pages/cashier/checkoutRequest'
import { deleteOpenOrder } from '@/ui/pages/cashier/deleteOpenOrder'
import { useCart } from '@/ui/pages/cashier/useCart'
import { useOpenOrders } from '@/ui/pages/cashier/useOpenOrders'
import { anyDish, anyQuantity, favourDeposits, type Dialog, type Step } from './step'
import type { Store } from './store'

type Cashier = ReturnType<typeof useCart>

function addDishes(store: Store, cashier: Cashier) {
  const { dice } = store
  for (let count = dice.between(1, 3); count > 0; count--) {
    const dish = anyDish(store)
    cashier.addDishToCart({ dish })
    // The dish just added need not have become the last line. If another dish stands there, the
    // line is left as it is, and so is the added one.
    const index = cashier.cart.cartItems.length - 1
    if (cashier.cart.cartItems[index].id !== dish.id) continue
    cashier.setLineQuantity(index, anyQuantity(dice, dish))
    if (dice.chance(0.15)) cashier.applyItemDiscount({ index, discountRate: 7.7 })
    if (dice.chance(0.07)) cashier.toggleLineGift(index)
  }
  if (dice.chance(0.1)) {
    cashier.addTempDish({ name: '加工费', price: dice.yuan(20), quantity: 1, remark: '' })
  }
}

async function grantReductions({ dice, rows }: Store, cashier: Cashier) {
  const { cart } = cashier
  if (dice.chance(0.4)) {
    const members = rows<CartMember>(
      'SELECT m.*, l.discount FROM members m LEFT JOIN member_levels l ON l.id = m.level_id',
    )
    cashier.applyMember(dice.pick(members))
  }
  // Asks the cart rather than the draw above, because a resumed order can bring its own member.
  if (cart.currentMember) {
    const coupons = await loadMemberCoupons(dbQuery, cart.currentMember.id)
    if (dice.chance(0.4)) cart.selectedCoupon = dice.pick(coupons) ?? null
    cart.pointsDeductionEnabled = dice.chance(0.25)
  }
  // The rate counts in tenths, with 10 as the full price: a draw of 85 becomes 8.5.
  if (dice.chance(0.2)) cart.discountRate = dice.between(50, 99) / 10
  if (dice.chance(0.2)) cart.wipeZeroAmount = dice.yuan(3)
  await cashier.settled()
}

async function newCart(store: Store, { atTable }: { atTable: boolean }) {
  const { dice, rows } = store
  const cashier = useCart()
  if (atTable) {
    cashier.selectTable(dice.pick(await readTables(dbQuery)))
    cashier.cart.guestCount = dice.between(1, 4)
  }
  // A combo takes the place of single dishes, so a new cart never mixes the two.
  if (dice.chance(0.1)) await cashier.addComboToCart(rows<Combo>('SELECT * FROM combo_packages')[0])
  else addDishes(store, cashier)
  await grantReductions(store, cashier)
  return cashier
}

/** An open order back in the cart, perhaps with more dishes or at another table. */
async function resumedCart(store: Store) {
  const { dice } = store
  const order = dice.pick(favourDeposits(store, await readOpenOrders(dbQuery)))
  // The callers hand this undefined on in place of a dialog.
  if (!order) return
  const cashier = useCart()
  cashier.applyResumedOrder((await readResumedOrder(dbQuery, order.id))!)
  // This may take away the only line. The cart then gets new dishes below whatever the dice say,
  // so that there is something to store or to pay. Otherwise dishes join only a cart without a
  // combo.
  if (cashier.cart.cartItems.length && dice.chance(0.2)) await cashier.removeCartLine(0)
  const wantsMore = dice.chance(0.4) && !cashier.price.value.hasComboInCart
  if (wantsMore || !cashier.cart.cartItems.length) addDishes(store, cashier)
  if (dice.chance(0.15)) cashier.selectTable(dice.pick(await readTables(dbQuery)))
  await grantReductions(store, cashier)
  return cashier
}

/**
 * The checkout reports the order number through its callback, and `sold` stays undefined until
 * then. `settle` relies on that number, so it may run only after `confirm` has returned true.
 */
export async function checkOut(store: Store, request: CheckoutRequest): Promise<Dialog> {
  const { dice, rows, money } = store
  let sold: string | undefined
  const checkout = useCheckout(request, (orderNo) => (sold = orderNo))
  await checkout.ready

  const due = checkout.amountDue.value
  // Whole yuan, sometimes with more on top: for 23.40 due the guest hands over 24, 31 or 74.
  const handedOver = Math.ceil(due) + dice.pick([0, 0, 7, 50])
  checkout.cashText.value = String(handedOver)
  checkout.payMethod.value =
    request.memberInfo && dice.chance(0.6)
      ? 'balance'
      : dice.pick<PayMethod>(['cash', 'cash', 'card', 'wechat', 'alipay'])
  // The drawn method may not be possible for this bill, and cash takes its place. Method and
  // amount are therefore read only after this line.
  if (!checkout.canSubmit.value) checkout.payMethod.value = 'cash'
  const method = checkout.payMethod.value
  // For cash, what counts is what stays in the drawer: of 31 handed over for 23.40, a change of
  // 7.60 leaves 3100 - 760 = 2340 fen.
  const fen = method === 'cash' ? toFen(handedOver) - toFen(checkout.change.value) : toFen(due)

  // Where no order is resumed, no row matches and the reservation is null, for which `money` holds
  // no deposit.
  const [order] = rows<{ reservation_id: Id | null }>(
    `SELECT reservation_id FROM orders WHERE order_no = '${request.resumedOrderNo}'`,
  )
  const guest = {
    memberId: request.memberInfo?.id ?? null,
    reservationId: order?.reservation_id ?? null,
  }
  return {
    async confirm() {
      // The two scanned methods first ask whether a payment may be taken. If not, nothing is
      // submitted, `sold` stays empty and the step counts as not done.
      if (method !== 'wechat' && method !== 'alipay') await checkout.submitCheckout()
      else if (await checkout.mayTakePayment()) {
        await checkout.submitCheckout({ channel: method, amount: due, payment: null })
      }
      return !!sold
    },
    // The whole bill and the payment go in apart, since `sell` puts a held deposit into the bill
    // first: 3000 fen held and 7000 paid make 10000 taken.
    settle: () => money.sell(sold!, guest, toFen(request.finalAmount), { fen, method }),
  }
}

async function payCart(store: Store, cashier: Cashier) {
  if (store.dice.chance(0.05)) await cashier.toggleFreeOrder()
  // The free order changes the price, so the request is built only once the cart has settled
  // again.
  await cashier.settled()
  return checkOut(store, checkoutRequest(cashier.cart, cashier.price.value))
}

/**
 * Success is read from the cart, which is empty once the order has been stored. No money changes
 * hands here, hence no `settle`.
 */
const storeCart = (
  { dice }: Store,
  cashier: Cashier,
  button: 'placeOrder' | 'holdOrder',
): Dialog => ({
  async confirm() {
    if (dice.chance(0.15)) await cashier.toggleFreeOrder()
    await useOpenOrders(cashier, () => {})[button]()
    return !cashier.cart.cartItems.length
  },
})

export const sell: Step = async (store) =>
  payCart(store, await newCart(store, { atTable: store.dice.chance(0.2) }))

export const place: Step = async (store) =>
  storeCart(store, await newCart(store, { atTable: store.dice.chance(0.9) }), 'placeOrder')

export const hold: Step = async (store) =>
  storeCart(store, await newCart(store, { atTable: store.dice.chance(0.5) }), 'holdOrder')

export const resumeAndStore: Step = async (store) => {
  const cashier = await resumedCart(store)
  // Moves an order to its other state: a pending one is placed, another open one is held.
  const isHeld = cashier?.cart.resumedOrderStatus === 'pending'
  return cashier && storeCart(store, cashier, isHeld ? 'placeOrder' : 'holdOrder')
}

export const resumeAndPay: Step = async (store) => {
  const cashier = await resumedCart(store)
  return cashier && payCart(store, cashier)
}

export const resumeAndClear: Step = async (store) => {
  const cart = (await resumedCart(store))?.cart
  if (!cart) return
  const orderNo = cart.resumedOrderNo!
  return {
    // A refused deletion becomes false instead of an error that would end the run.
    confirm: () =>
      deleteOpenOrder({ orderNo }, clearOrderStatements(orderNo, cart)).then(
        () => true,
        () => false,
      ),
  }
}
