import { sameId, type Id } from '@/common/id'
import {
  grants,
  MANAGER,
  MANAGER_RIGHTS,
  OWNER,
  type MenuCode,
  type PermissionCode,
} from '@/ui/lib/staff/permissions'
import { getCurrentUser, getCurrentUserId } from './user'

export function hasPermission(code: PermissionCode): boolean {
  const user = getCurrentUser()
  return !!user && (user.role === OWNER || grants(user.permissions, code))
}

/** The account's own list of menus, where it has one. Routes and the sidebar go by `hasPermission`. */
export function hasMenuPermission(code: MenuCode): boolean {
  const user = getCurrentUser()
  if (!user || user.role === OWNER || Array.isArray(user.permissions)) return hasPermission(code)
  const { menus } = user.permissions
  return Array.isArray(menus) ? menus.includes(code) : hasPermission(code)
}

const managerOr = (code: (typeof MANAGER_RIGHTS)[number]) =>
  getCurrentUser()?.role === MANAGER || hasPermission(code)

export const canRefundUnservedDish = () => hasPermission('refund_unserved')
export const canRefundServedDish = () => managerOr('refund_served')
export const canRefundDish = (served = false) =>
  served ? canRefundServedDish() : canRefundUnservedDish()
export const canReverseCheckout = () => managerOr('reverse_checkout')
export const canDeleteServedDish = () => managerOr('delete_served_dish')
/** At the till, where what was served is deleted, and what the kitchen still has is returned. */
export const canTakeOffDish = (served: boolean) =>
  served ? canDeleteServedDish() : canRefundUnservedDish()
export const canRefundBalance = () => hasPermission('balance_refund')
export const canOrderDiscount = () => hasPermission('order_discount')
export const canItemDiscount = () => hasPermission('item_discount')
export const canFreeOrder = () => hasPermission('free_order')
export const canWipeZero = () => hasPermission('wipe_zero')
export const canCreateMember = () => hasPermission('member_create')

/** Stands where whoever lacks the right looks in vain for an order. */
export const colleaguesHint = '同事的订单需要“查看所有订单”权限'

/** Ends a message that sends somebody to 取单 for one of these orders. */
export function hintIfHidden(orders: { employee_id?: Id | null }[]): string {
  const areOwn = orders.every(
    ({ employee_id }) => employee_id == null || sameId(employee_id, getCurrentUserId()),
  )
  return areOwn || hasPermission('view_all_orders') ? '' : `。${colleaguesHint}`
}

/** What is left to do in 预订管理; whoever can't open it has to ask for that. */
export const inReservations = (errand: string) =>
  `请${hasPermission('menu_reservations') ? '' : '店长或老板'}在「预订管理」中${errand}`

type TableAction<Code = PermissionCode> = Code extends `table_${infer Action}` ? Action : never
export const canTableAction = (action: TableAction) => hasPermission(`table_${action}`)
