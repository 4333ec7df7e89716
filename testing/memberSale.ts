/*
 * Builds the checkout statements for a sale paid exactly in cash; running them is left to the
 * caller.
 */
import { formatLocalDateTime } from '@/common/time'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { buildCheckoutStatements } from '@/ui/lib/checkout/checkoutSql'
import type { Dish } from '@/ui/lib/menu/dishes'

const member = { id: 1, name: '王丽', earnedPoints: 100, newLevel: null }
/**
 * Counts across all calls, so sales built in one run get different order numbers: B1, B2 and so
 * on.
 */
let number = 0

/** The statements of a new cash sale of these dishes to the busy store's first member. */
export function memberSale(dishes: Dish[]) {
  // The same total serves as original, final, due and received amount, which is why the change is
  // 0. A dish listed twice gives two cart lines and two deductions of one.
  const total = dishes.reduce((sum, { price }) => sum + price, 0)
  return buildCheckoutStatements({
    ...{ orderNo: `B${++number}`, isResume: false, now: formatLocalDateTime(new Date()) },
    ...{ operatorId: 1, operatorName: '店长', tableId: null, member, customerNo: 'A0001' },
    ...{
      originalAmount: total,
      discountRate: 10,
      discountAmount: 0,
      wipeZero: 0,
      finalRemarkText: '',
    },
    ...{
      finalAmount: total,
      paymentMethod: 'cash',
      amountDue: total,
      finalReceived: total,
      finalChange: 0,
    },
    cartItems: dishes.map((dish) => dishLine(dish)),
    stockDeductions: dishes.map(({ id, name }) => ({ id, name, quantity: 1 })),
    ...{ lineReductions: [], additionalFees: [], activityAttribution: [], stockForbid: false },
  })
}
