import { toRaw } from 'vue'
import type { CheckoutRequest } from '@/ui/components/checkout/request'
import type { CartState } from '@/ui/lib/cart/cart'
import { billedCart } from '@/ui/lib/cart/cartBill'
import { storedDiscount } from '@/ui/lib/cart/storedCart'
import type { CartPrice } from '@/ui/lib/pricing/priceCart'
import { guestsOf } from '@/ui/lib/pricing/pricedCart'

/** The cart as it is now; later edits do not reach the checkout. */
export const checkoutRequest = (cart: CartState, price: CartPrice): CheckoutRequest => ({
  tableInfo: cart.currentTable,
  memberInfo: cart.currentMember,
  cartItems: structuredClone(toRaw(cart).cartItems),
  lineReductions: price.lineReductions,
  originalAmount: price.originalAmount,
  discountRate: cart.discountRate,
  discountAmount: storedDiscount(cart, price),
  wipeZero: cart.wipeZeroAmount,
  finalAmount: price.finalAmount,
  bill: billedCart(cart, price),
  isFreeOrder: cart.isFreeOrder,
  serviceFee: price.serviceFeeAmount,
  guestCount: guestsOf(cart),
  newOrderNo: cart.newOrderNo,
  resumedOrderNo: cart.resumedOrderNo,
  resumedOrderId: cart.resumedOrderId,
  resumedUpdatedAt: cart.resumedUpdatedAt,
  selectedCoupon: cart.selectedCoupon,
  additionalFees: price.additionalFees,
  activityAttribution: price.activityAttribution,
  fullGiftActivity: price.matchedFullGift,
  pointsDeduction: {
    amount: price.pointsDeductionAmount,
    points: price.pointsUsed,
  },
})
