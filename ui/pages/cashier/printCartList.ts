/*
 * Prints the lines and the bill of a cart as a receipt and reports the outcome to the cashier.
 * `print` does the work, while the exported function turns an exception into a message, so its
 * promise does not reject for a failed read or print.
 */
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { printReceiptCopies } from '@/ui/core/printing/receipts'
import { getCurrentOperatorId } from '@/ui/core/staff/user'
import type { CartState } from '@/ui/lib/cart/cart'
import { billedCart } from '@/ui/lib/cart/cartBill'
import { formatDate } from '@/ui/lib/format'
import { plainReason } from '@/ui/lib/plainReason'
import type { CartPrice } from '@/ui/lib/pricing/priceCart'
import type { PrintedLine } from '@/ui/lib/printing/documents'
import { readOrderDeposit } from '@/ui/lib/tables/deposits'

async function print(cart: CartState, price: CartPrice) {
  if (!cart.cartItems.length) return refuse('购物车为空，无法打印清单')
  const now = new Date()
  // A cart that was not taken back has no stored order, so its list gets a number made from the
  // time. The bill is spread after the table and member, so its fields win over theirs.
  const order = {
    order_no: cart.resumedOrderNo ?? `QD${formatDate(now, 'YYYYMMDDHHmmss')}`,
    created_at: formatDate(now),
    table_no: cart.currentTable?.number ?? '',
    member_name: cart.currentMember?.name ?? '',
    ...billedCart(cart, price),
    operator_id: getCurrentOperatorId(),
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
  // Looked up by the number above, so the deposit follows the order that was taken back.
  const held = await readOrderDeposit(dbQuery, order.order_no)
  const toPrint = { ...order, deposit: held?.deposit }
  const result = await printReceiptCopies(toPrint, lines, { job: '打印清单' })
  // Without a result there is neither success nor failure to report.
  if (!result) return
  if (result.success) succeed(`清单打印成功（${result.copies} 份）`)
  else fail('清单打印失败：', plainReason(result.error || '未知错误'))
}

/** Prints the cart as it stands; no order is stored or changed. */
export const printCartList = (cart: CartState, price: CartPrice) =>
  print(cart, price).catch((error) => failWithError('打印清单失败：', error))
