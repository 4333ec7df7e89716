import type { QueryRows } from '@/common/sql'
import type { Attribution } from '@/ui/lib/marketing/promotions'
import { readStoredFees } from '@/ui/lib/orders/fees'
import {
  isOnlineOrder,
  isUnreturned,
  type OpenOrder,
  type StoredLine,
} from '@/ui/lib/orders/openOrder'
import { toTenths } from '@/ui/lib/orders/orderRows'
import { billedPromotions, composeBill, detailRows, type BilledOrder } from '@/ui/lib/pricing/bill'
import { readRow, readRows } from '@/ui/lib/read'
import { returnedSql } from '@/ui/lib/reports/revenue'
import { readDepositExcess, readOrderDeposit } from '@/ui/lib/tables/deposits'

type BilledRow = Pick<OpenOrder, 'order_no' | 'remark' | 'discount_rate'> & BilledOrder

interface AfterSale {
  deposit: number | null
  returned_amount: number
}

/** The row of an order in any state as `composeBill` takes it, beside its unreturned lines. */
export async function readBilledOrder(query: QueryRows, order: BilledRow): Promise<BilledOrder> {
  const orderNo = order.order_no
  const [fees, shares, held, excess, afterSale] = await Promise.all([
    // An order from outside only records the store's fees: its guest pays what head office charged.
    isOnlineOrder(order) ? [] : readStoredFees(query, orderNo),
    readRows<Attribution>(query, 'SELECT * FROM order_activities WHERE order_no = ? ORDER BY id', [
      orderNo,
    ]),
    readOrderDeposit(query, orderNo),
    readDepositExcess(query, orderNo),
    readRow<AfterSale>(
      query,
      `SELECT ${returnedSql()} AS returned_amount,
         (SELECT SUM(amount) FROM payment_transactions
          WHERE order_no = o.order_no AND trade_type = 'deposit_apply') AS deposit
       FROM orders o WHERE order_no = ?`,
      [orderNo],
    ),
  ])
  return {
    ...order,
    discount_rate: toTenths(order.discount_rate),
    fees,
    deposit: afterSale?.deposit ?? held?.deposit,
    deposit_excess: excess,
    returned_amount: afterSale?.returned_amount,
    // A dish returned after the payment has shrunk what promotions gave.
    ...(afterSale?.returned_amount ? {} : billedPromotions(shares)),
  }
}

export async function readBill(query: QueryRows, order: BilledRow, lines: StoredLine[]) {
  const billed = await readBilledOrder(query, order)
  const bill = composeBill(billed, lines.filter(isUnreturned))
  return { ...bill, details: detailRows(billed, bill) }
}
