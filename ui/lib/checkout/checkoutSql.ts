import { roundTo } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { buildCartItemStatements, writeOrderFees } from '@/ui/lib/orders/orderRows'
import { insertInto } from '@/ui/lib/sql'
import { releaseTableOfOrder } from '@/ui/lib/tables/tableStatus'
import { buildCouponSqls, buildFullGiftSqls } from './gifts'
import { buildMemberSqls, buildPointsDeductSqls } from './member'
import { buildOrderSqls } from './order'
import { buildPaymentSqls } from './payments'
import type { Sale } from './sale'
import { sharePayment } from './sharePayment'
import { buildStockSqls } from './stock'

/** What the guests have paid for has been served. */
function buildItemSqls(sale: Sale): GuardedStatement[] {
  const paid = sharePayment(sale)
  return buildCartItemStatements(sale.orderNo, sale.cartItems, (place) => ({
    serving_status: 1,
    paid_amount: paid[place],
  }))
}

/** An order that was placed knows its table better than the sale does. */
const buildTableSqls = ({ isResume, tableId, orderNo }: Sale): GuardedStatement[] =>
  isResume || tableId != null ? [releaseTableOfOrder(orderNo)] : []

/** Only an order that was stored before can have other fees. */
const buildFeeSqls = ({ isResume, orderNo, cartItems, additionalFees }: Sale) =>
  isResume || additionalFees.length ? writeOrderFees(orderNo, cartItems, additionalFees) : []

const buildActivitySqls = (sale: Sale): GuardedStatement[] =>
  sale.activityAttribution.map((share) =>
    insertInto('order_activities', {
      order_no: sale.orderNo,
      activity_type: share.activity_type,
      activity_id: share.activity_id ?? null,
      activity_name: share.activity_name ?? '',
      discount_amount: roundTo(share.discount_amount),
      detail: share.detail ?? null,
      created_at: sale.now,
    }),
  )

/**
 * The one transaction that puts a sale into the books. What was read before and moves money or
 * goods is tested again by the statement that relies on it. Later groups build on earlier ones:
 * all of them find the order's row, the table is free once its order is completed, and stock is
 * shared out over the lines written here.
 */
export const buildCheckoutStatements = (sale: Sale): GuardedStatement[] => [
  ...buildOrderSqls(sale),
  ...buildPaymentSqls(sale),
  ...buildItemSqls(sale),
  ...buildTableSqls(sale),
  ...buildMemberSqls(sale),
  ...buildPointsDeductSqls(sale),
  ...buildStockSqls(sale),
  ...buildCouponSqls(sale),
  ...buildFullGiftSqls(sale),
  ...buildFeeSqls(sale),
  ...buildActivitySqls(sale),
]
