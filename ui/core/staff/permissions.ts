import {
  grants,
  MANAGER,
  MANAGER_RIGHTS,
  OWNER,
  type MenuCode,
  type PermissionCode,
} from '@/ui/lib/staff/permissions'
import { getCurrentUser } from './user'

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

type TableAction<Code = PermissionCode> = Code extends `table_${infer Action}` ? Action : never
export const canTableAction = (action: TableAction) => hasPermission(`table_${action}`)
