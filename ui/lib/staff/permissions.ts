/** Every right's name, by area; migrations and stored accounts know the codes. */
const menuLabels = {
  menu_dashboard: '首页',
  menu_cashier: '收银台',
  menu_dishes: '菜品管理',
  menu_combos: '套餐管理',
  menu_tables: '桌台管理',
  menu_orders: '订单管理',
  menu_members: '会员管理',
  menu_marketing: '营销管理',
  menu_inventory: '库存管理',
  menu_employees: '员工管理',
  menu_reports: '数据报表',
  menu_statistics: '统计分析',
  menu_print: '打印管理',
  menu_logs: '操作日志',
  menu_reservations: '预订管理',
  menu_settings: '系统设置',
  menu_about: '关于软件',
}

/**
 * The manager's template takes this whole group but for cancel_order, so a code added here reaches
 * new managers unless it is excluded there too.
 */
const orderLabels = {
  refund_unserved: '未上菜退菜',
  refund_served: '已上菜退菜',
  reverse_checkout: '反结账',
  add_dish: '加菜',
  cancel_order: '取消订单',
}

const discountLabels = {
  order_discount: '整单打折',
  item_discount: '单品打折',
  free_order: '免单',
  wipe_zero: '抹零',
  gift_dish: '赠菜',
  temp_dish: '临时菜品',
  delete_served_dish: '删除已上菜菜品',
}

const memberLabels = {
  member_create: '创建会员',
  member_edit: '编辑会员',
  member_delete: '注销会员',
  balance_recharge: '会员充值',
  balance_refund: '储值退款',
  change_level: '修改会员等级',
  points_adjust: '积分调整',
  points_exchange: '积分兑换',
}

/**
 * Ten codes, of which the manager's template leaves out table_delete and table_manage, which makes
 * eight.
 */
const tableLabels = {
  table_merge: '并台',
  table_transfer: '转台',
  table_split: '拆分',
  table_create: '新增桌台',
  table_edit: '编辑桌台',
  table_delete: '删除桌台',
  table_status: '停用/启用桌台',
  table_layout: '桌台布局编辑',
  table_checkout: '桌台结账',
  table_manage: '桌台管理（旧）',
}

const dishLabels = {
  dish_create: '新增菜品',
  dish_edit: '编辑菜品',
  dish_delete: '删除菜品',
  dish_import: '导入菜品',
  dish_export: '导出菜品',
  category_manage: '分类管理',
}

const comboLabels = {
  combo_create: '新增套餐',
  combo_edit: '编辑套餐',
  combo_delete: '删除套餐',
  combo_manage: '套餐管理',
}

const reportLabels = {
  view_reports: '查看报表',
  view_all_orders: '查看所有订单',
  export_data: '导出数据',
  view_statistics: '查看统计',
}

/**
 * The manager's template spells these nine codes out instead of spreading the group, so one that
 * is added here reaches no new manager until it is listed there as well.
 */
const systemLabels = {
  manage_employees: '员工管理',
  manage_settings: '系统设置',
  view_logs: '查看日志',
  manage_marketing: '营销管理',
  manage_inventory: '库存管理',
  manage_print: '打印管理',
  manage_reservation: '预订管理',
  manage_online_payment: '在线支付管理',
  manage_backup: '备份还原',
}

/**
 * The groups must not share a code: in a spread the later label would replace the earlier one and
 * the total would fall. It is now 17 + 5 + 7 + 8 + 10 + 6 + 4 + 4 + 9 = 70. Labels do repeat
 * (menu_combos and combo_manage have the same one), so a label cannot stand in for its code.
 */
export const PERMISSION_LABELS = {
  ...menuLabels,
  ...orderLabels,
  ...discountLabels,
  ...memberLabels,
  ...tableLabels,
  ...dishLabels,
  ...comboLabels,
  ...reportLabels,
  ...systemLabels,
}

export type MenuCode = keyof typeof menuLabels
/**
 * Taken from the labels, so that a misspelt code in a role's template or in MANAGER_RIGHTS does
 * not compile.
 */
export type PermissionCode = keyof typeof PERMISSION_LABELS

/** The right to open each page. */
export const MENU_PERMISSIONS = Object.fromEntries(
  Object.keys(menuLabels).map((code) => [code.replace('menu_', ''), code]),
) as { [Code in MenuCode as Code extends `menu_${infer Page}` ? Page : never]: Code }

/**
 * Turns labels into a map from each code to itself: { add_dish: '加菜' } becomes { add_dish:
 * 'add_dish' }. The cast is needed because Object.keys and Object.fromEntries lose the literal
 * keys.
 */
const codesIn = <Labels extends object>(labels: Labels) =>
  Object.fromEntries(Object.keys(labels).map((code) => [code, code])) as {
    /**
     * Each value keeps its own literal type; with plain strings the groups could not be passed to
     * `without` or spread into a template.
     */
    [Code in keyof Labels]: Code
  }

export const ORDER_PERMISSIONS = codesIn(orderLabels)
export const DISCOUNT_PERMISSIONS = codesIn(discountLabels)
export const MEMBER_PERMISSIONS = codesIn(memberLabels)
export const TABLE_PERMISSIONS = codesIn(tableLabels)
export const DISH_PERMISSIONS = codesIn(dishLabels)
export const COMBO_PERMISSIONS = codesIn(comboLabels)
export const REPORT_PERMISSIONS = codesIn(reportLabels)
export const SYSTEM_PERMISSIONS = codesIn(systemLabels)

export const OWNER = '老板'
export const MANAGER = '店长'
/**
 * ROLE_PERMISSIONS is a Record over this union, so a role that is added here needs a template
 * before the code compiles.
 */
export type Role = '老板' | '店长' | '收银员' | '服务员'

/** Rights that come with the manager's role, whatever the account has stored. */
export const MANAGER_RIGHTS = [
  'refund_served',
  'reverse_checkout',
  'delete_served_dish',
] satisfies PermissionCode[]

/**
 * Keeps the group's order. A code in `left` that belongs to another group is ignored without an
 * error.
 */
const without = (group: Record<string, PermissionCode>, ...left: PermissionCode[]) =>
  Object.values(group).filter((code) => !left.includes(code))

/** The rights that a new account of each role starts with. */
export const ROLE_PERMISSIONS: Record<Role, 'all' | PermissionCode[]> = {
  老板: 'all',
  店长: [
    ...Object.values(MENU_PERMISSIONS),
    ...without(ORDER_PERMISSIONS, 'cancel_order'),
    ...Object.values(DISCOUNT_PERMISSIONS),
    ...without(MEMBER_PERMISSIONS, 'points_adjust'),
    ...without(TABLE_PERMISSIONS, 'table_delete', 'table_manage'),
    ...Object.values(DISH_PERMISSIONS),
    ...Object.values(COMBO_PERMISSIONS),
    ...Object.values(REPORT_PERMISSIONS),
    'view_logs',
    'manage_marketing',
    'manage_inventory',
    'manage_print',
    'manage_reservation',
    'manage_online_payment',
    'manage_settings',
    'manage_employees',
    'manage_backup',
  ],
  收银员: [
    'menu_dashboard',
    'menu_cashier',
    'menu_orders',
    'menu_members',
    'menu_tables',
    'order_discount',
    'wipe_zero',
    'gift_dish',
    'temp_dish',
    'refund_unserved',
    'add_dish',
    'member_create',
    'balance_recharge',
    'points_exchange',
    'table_merge',
    'table_transfer',
    'table_split',
    'table_checkout',
    'manage_reservation',
  ],
  服务员: [
    'menu_dashboard',
    'menu_cashier',
    'menu_tables',
    'menu_orders',
    'add_dish',
    'refund_unserved',
    'table_merge',
    'table_transfer',
  ],
}

/** What an account's `permissions` column holds: a list of codes, or lists and flags by area. */
export type StoredPermissions = string[] | Record<string, unknown>

/** Whether stored rights, apart from the account's role, grant a code. */
export function grants(stored: unknown, code: string): boolean {
  // The word 'all' counts only as an element of a top-level list. As a bare string, or in a list
  // inside an object, it does not grant the other codes.
  if (Array.isArray(stored)) return stored.includes(code) || stored.includes('all')
  // typeof null is 'object', so null needs its own test. A string, such as JSON that was not
  // parsed yet, grants nothing either.
  if (typeof stored !== 'object' || stored === null) return false
  // The names of the areas play no part: a code counts in whichever list it stands, so { member:
  // ['member_edit'] } grants member_edit.
  const lists = Object.values(stored).filter(Array.isArray)
  // A flag must be the boolean true under the code's own name; 'true' or 1 does not grant it.
  return (
    lists.some((list) => list.includes(code)) ||
    (Object.hasOwn(stored, code) && (stored as Record<string, unknown>)[code] === true)
  )
}
