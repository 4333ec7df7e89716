import type { CheckoutRequest } from '@/ui/components/checkout/request'
import { failWithError, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { hintIfHidden } from '@/ui/core/staff/permissions'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import { readBilledOrder } from '@/ui/lib/checkout/orderBill'
import { isOnlineOrder } from '@/ui/lib/orders/openOrder'
import { readLineReductions } from '@/ui/lib/pricing/changedOrder'
import { readChargedFees } from '@/ui/lib/pricing/orderAmounts'
import { readOrder } from '@/ui/lib/tables/tableOrders'

/** A table pays the amounts that its order has stored; nothing is priced anew. */
export async function startTableCheckout(orderNo: string): Promise<CheckoutRequest | false> {
  try {
    const order = await readOrder(dbQuery, orderNo)
    const hint = order ? hintIfHidden([order]) : ''
    // Nobody can be given this right in 员工管理, and the till asks for none.
    if (!(await checkPermission('table_checkout', { silent: true })))
      return refuse(`您没有"桌台结账"权限，请到 收银台 → 取单 结账${hint}`)
    const resumed = order && (await readResumedOrder(dbQuery, order.id))
    if (!resumed) return refuse('该桌台没有进行中的订单')
    if (!resumed.items.length) {
      // The list deletes only held orders; one that was placed is cleared in the cart.
      const close = resumed.orderStatus === 'pending' ? '删除' : '清空'
      return refuse(`订单没有可结账的菜品，关闭订单请到 收银台 → 取单 → ${close}${hint}`)
    }
    const [bill, fees, lineReductions] = await Promise.all([
      readBilledOrder(dbQuery, order),
      // An order from outside only records them.
      isOnlineOrder(order) ? [] : readChargedFees(dbQuery, order),
      readLineReductions(dbQuery, order, resumed.items),
    ])
    return {
      tableInfo: resumed.table,
      memberInfo: resumed.member,
      cartItems: resumed.items,
      lineReductions,
      originalAmount: order.original_amount ?? 0,
      discountRate: resumed.discountRate,
      discountAmount: order.discount_amount ?? 0,
      wipeZero: resumed.wipeZero,
      finalAmount: order.final_amount ?? 0,
      isFreeOrder: resumed.isFreeOrder,
      bill,
      serviceFee: order.service_fee ?? 0,
      resumedOrderNo: orderNo,
      resumedOrderId: order.id,
      resumedUpdatedAt: order.updated_at,
      additionalFees: fees,
    }
  } catch (error) {
    return failWithError('发起结账失败：', error)
  }
}
