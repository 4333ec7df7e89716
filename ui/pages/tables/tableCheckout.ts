import type { CheckoutRequest } from '@/ui/components/checkout/request'
import { failWithError, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import { readBilledOrder } from '@/ui/lib/checkout/orderBill'
import { readChargedFees } from '@/ui/lib/pricing/orderAmounts'
import { readOrder } from '@/ui/lib/tables/tableOrders'

/** A table pays the amounts that its order has stored; nothing is priced anew. */
export async function startTableCheckout(orderNo: string): Promise<CheckoutRequest | false> {
  if (!(await checkPermission('table_checkout'))) return false
  try {
    const order = await readOrder(dbQuery, orderNo)
    const resumed = order && (await readResumedOrder(dbQuery, order.id))
    if (!resumed) return refuse('该桌台没有进行中的订单')
    if (!resumed.items.length) {
      // The list deletes only held orders; one that was placed is cleared in the cart.
      const close = resumed.orderStatus === 'pending' ? '删除' : '清空'
      return refuse(`订单没有可结账的菜品，关闭订单请到 收银台 → 取单 → ${close}`)
    }
    return {
      tableInfo: resumed.table,
      memberInfo: resumed.member,
      cartItems: resumed.items,
      originalAmount: order.original_amount ?? 0,
      discountRate: resumed.discountRate,
      discountAmount: order.discount_amount ?? 0,
      wipeZero: resumed.wipeZero,
      finalAmount: order.final_amount ?? 0,
      isFreeOrder: resumed.isFreeOrder,
      bill: await readBilledOrder(dbQuery, order),
      serviceFee: order.service_fee ?? 0,
      resumedOrderNo: orderNo,
      resumedOrderId: order.id,
      resumedUpdatedAt: order.updated_at,
      additionalFees: await readChargedFees(dbQuery, order),
    }
  } catch (error) {
    return failWithError('发起结账失败：', error)
  }
}
