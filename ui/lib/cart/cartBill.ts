import { billedPromotions, type BilledOrder } from '@/ui/lib/pricing/bill'
import type { CartPrice } from '@/ui/lib/pricing/priceCart'
import type { CartState } from './cart'
import { storedDiscount } from './storedCart'

/** A cart as `composeBill` takes it, beside its lines. */
export const billedCart = (cart: CartState, price: CartPrice): BilledOrder => ({
  status: 'pending',
  discount_rate: cart.discountRate,
  original_amount: price.originalAmount,
  discount_amount: storedDiscount(cart, price),
  wipe_zero_amount: cart.wipeZeroAmount,
  points_deduction_amount: price.pointsDeductionAmount,
  service_fee: price.serviceFeeAmount,
  fees: price.additionalFees,
  ...billedPromotions(price.activityAttribution),
  final_amount: price.finalAmount,
})
