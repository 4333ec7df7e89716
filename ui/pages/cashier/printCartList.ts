import { messageOf } from '@/common/error'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { printReceiptCopies } from '@/ui/core/printing/receipts'
import { getCurrentOperatorId } from '@/ui/core/staff/user'
import type { CartState } from '@/ui/lib/cart/cart'
import { storedDiscount } from '@/ui/lib/cart/storedCart'
import { formatDate } from '@/ui/lib/format'
import { getFullGiftDescription } from '@/ui/lib/marketing/promotionMatches'
import { plainReason } from '@/ui/lib/plainReason'
import type { CartPrice } from '@/ui/lib/pricing/priceCart'
import type { PrintedLine } from '@/ui/lib/printing/documents'

async function print(cart: CartState, price: CartPrice) {
  if (!cart.cartItems.length) return refuse('购物车为空，无法打印清单')
  const now = new Date()
  const order = {
    order_no: cart.resumedOrderNo ?? `QD${formatDate(now, 'YYYYMMDDHHmmss')}`,
    status: 'pending',
    created_at: formatDate(now),
    table_no: cart.currentTable?.number ?? '',
    member_name: cart.currentMember?.name ?? '',
    discount_rate: cart.discountRate,
    original_amount: price.originalAmount,
    discount_amount: storedDiscount(cart, price),
    wipe_zero_amount: cart.wipeZeroAmount,
    points_deduction_amount: price.pointsDeductionAmount,
    service_fee: price.serviceFeeAmount,
    fees: price.additionalFees,
    promotions: price.activityAttribution.map((share) => ({
      name: share.activity_name,
      amount: share.discount_amount,
    })),
    full_gift: getFullGiftDescription(price.matchedFullGift),
    operator_id: getCurrentOperatorId(),
    final_amount: price.finalAmount,
  }
  const lines: PrintedLine[] = cart.cartItems.map((line) => ({
    dish_name: line.name,
    quantity: line.quantity,
    price: line.price,
    discount_rate: line.discount_rate,
    is_gift: line.is_gift,
    combo_name: line.combo_name,
    remark: line.remark,
    spec_name: line.spec_text,
    spec_selections: line.spec_selections,
  }))
  const result = await printReceiptCopies(order, lines)
  if (!result) return
  if (result.success) succeed(`清单打印成功（${result.copies} 份）`)
  else fail('清单打印失败：', plainReason(result.error || '未知错误'))
}

/** Prints the cart as it stands; no order is stored or changed. */
export const printCartList = (cart: CartState, price: CartPrice) =>
  print(cart, price).catch((error) => fail('打印清单失败：', messageOf(error)))
