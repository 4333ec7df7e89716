/*
 * Guards operations by the rights of who is signed in. `checkPermission` goes from the user to the
 * right to an optional confirmation and answers with a boolean, while `warnMissingPagePermissions`
 * only warns on opening a page. Both name a right through `nameOf`, so that the messages and the
 * log agree.
 */
import { ElMessage } from 'element-plus'
import { confirmAction } from '@/ui/core/dialogs'
import { PERMISSION_LABELS, type MenuCode, type PermissionCode } from '@/ui/lib/staff/permissions'
import { addLog } from './operationLog'
import { hasPermission } from './permissions'
import { getCurrentUser } from './user'

/** Where refusals call a right by another name than the employee editor. */
const otherNames: Partial<Record<PermissionCode, string>> = {
  refund_unserved: '退未上菜',
  refund_served: '退已上菜',
  temp_dish: '临时菜',
  member_delete: '删除会员',
  manage_employees: '管理员工',
}

/** Refusals show these rights, and those of menus, by their code. */
const shownAsCode: PermissionCode[] = [
  'cancel_order',
  'gift_dish',
  'delete_served_dish',
  'change_level',
  'table_manage',
  'dish_import',
  'dish_export',
  'category_manage',
  'combo_create',
  'combo_edit',
  'combo_delete',
  'combo_manage',
]

/**
 * The code itself comes first, then the other name, then the label: 'cancel_order' stays as it is,
 * and 'refund_served' becomes 退已上菜.
 */
const nameOf = (code: PermissionCode) =>
  code.startsWith('menu_') || shownAsCode.includes(code)
    ? code
    : (otherNames[code] ?? PERMISSION_LABELS[code])

const pageNeeds: Partial<Record<MenuCode, PermissionCode>> = {
  menu_statistics: 'view_statistics',
  menu_reports: 'view_reports',
  menu_logs: 'view_logs',
  menu_settings: 'manage_settings',
  menu_employees: 'manage_employees',
  menu_marketing: 'manage_marketing',
  menu_inventory: 'manage_inventory',
  menu_print: 'manage_print',
  menu_reservations: 'manage_reservation',
}

/** Asked right before an operation; tells and records a refusal. */
export async function checkPermission(
  code: PermissionCode,
  { silent = false, confirm = false, confirmMessage = '', log = true } = {},
): Promise<boolean> {
  // Without a user the answer is no, and nothing is logged, as there is nobody to name.
  const user = getCurrentUser()
  if (!user) {
    if (!silent) ElMessage.error('请先登录')
    return false
  }
  const name = nameOf(code)
  if (!hasPermission(code)) {
    // `silent` hides only the message; the refusal is still recorded unless `log` is false.
    if (!silent) ElMessage.error(`您没有"${name}"权限，请联系管理员`)
    if (log) {
      // Not awaited, so the refusal doesn't wait for the database. `addLog` catches a failed write
      // itself.
      void addLog({
        module: '权限控制',
        action: '未授权操作尝试',
        content: `用户 ${user.name}(${user.role}) 尝试执行无权限操作: ${name}`,
      })
    }
    return false
  }
  // The question comes only after the right is established, so nobody confirms what would then be
  // refused.
  if (!confirm) return true
  return confirmAction(confirmMessage || `确认执行"${name}"操作？`, {
    title: '权限确认',
    confirm: '确认',
  })
}

/** Tells who opens a page that its main operations will be refused. */
export function warnMissingPagePermissions(menu: MenuCode) {
  const needed = pageNeeds[menu]
  // Silent where the page has no entry in `pageNeeds`, where the user may not open it anyway, or
  // where the right is there.
  if (!needed || !hasPermission(menu) || hasPermission(needed)) return
  ElMessage.warning(`您可以查看本页面，但缺少「${nameOf(needed)}」权限，部分操作不可用`)
}
