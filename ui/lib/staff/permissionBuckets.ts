import { parseJson } from '@/common/json'
import {
  grants,
  MENU_PERMISSIONS,
  PERMISSION_LABELS,
  ROLE_PERMISSIONS,
  type PermissionCode,
  type Role,
} from './permissions'

const flags = [
  'reverse_checkout',
  'add_dish',
  'cancel_order',
  'order_discount',
  'item_discount',
  'free_order',
  'wipe_zero',
  'gift_dish',
  'temp_dish',
  'delete_served_dish',
  'member_create',
  'member_edit',
  'member_delete',
  'balance_recharge',
  'balance_refund',
  'change_level',
  'points_adjust',
] as const

const laterLists = ['table', 'dish', 'combo', 'data', 'system'] as const

type Flag = (typeof flags)[number]
type List = 'menus' | 'refund' | (typeof laterLists)[number]

/** An account's rights as they are stored: lists of codes by area, and single rights as flags. */
export type PermissionBuckets = Record<List, string[]> & Record<Flag, boolean>

/** The order of the keys is that of the stored text. */
const emptyBuckets = () =>
  Object.fromEntries([
    ...['menus', 'refund'].map((key) => [key, []]),
    ...flags.map((key) => [key, false]),
    ...laterLists.map((key) => [key, []]),
  ]) as PermissionBuckets

/** The list that a code belongs to, or the code itself when it is a flag. */
function placeOf(code: string): List | Flag | undefined {
  if (code.startsWith('menu_')) return 'menus'
  if (code.includes('refund') && code !== 'balance_refund') return 'refund'
  const flag = flags.find((each) => each === code)
  if (flag) return flag
  if (code.startsWith('table_')) return 'table'
  if (code.startsWith('dish_') || code === 'category_manage') return 'dish'
  if (code.startsWith('combo_')) return 'combo'
  if (code === 'view_logs') return 'system'
  if (code.startsWith('view_') || ['export_data', 'points_exchange'].includes(code)) return 'data'
  if (code.startsWith('manage_')) return 'system'
}

function grant(buckets: PermissionBuckets, code: string) {
  const place = placeOf(code)
  if (!place) return
  const held = buckets[place]
  if (!Array.isArray(held)) Object.assign(buckets, { [place]: true })
  else if (!held.includes(code)) held.push(code)
}

export function codesToBuckets(codes: string[]): PermissionBuckets {
  const buckets = emptyBuckets()
  for (const code of codes) grant(buckets, code)
  return buckets
}

const everything = () => codesToBuckets(Object.keys(PERMISSION_LABELS))

/** As the accounts of owners are stored everywhere; their role alone passes every test. */
const ownerCodes = Object.keys(PERMISSION_LABELS).filter((code) => code !== 'points_exchange')

export function roleDefaultBuckets(role: string): PermissionBuckets {
  const template = ROLE_PERMISSIONS[role as Role] ?? []
  return codesToBuckets(template === 'all' ? ownerCodes : template)
}

/** A box that stands for several rights gives and takes them together. */
type Box<Code = PermissionCode> = [codes: Code[], text: string]

const flag = <Code extends Flag>(label: string, code: Code, text: string) => ({
  label,
  flag: code,
  text,
})

const list = <Code extends PermissionCode>(label: string, list: List, boxes: Box<Code>[]) => ({
  label,
  list,
  boxes,
})

const labelled = <Code extends PermissionCode>(...codes: Code[]) =>
  codes.map((code): Box<Code> => [[code], PERMISSION_LABELS[code]])

const sections = [
  {
    title: '菜单访问权限',
    fields: [list('可访问菜单', 'menus', labelled(...Object.values(MENU_PERMISSIONS)))],
  },
  {
    title: '订单权限',
    fields: [
      list('退菜权限', 'refund', [
        [['refund_unserved'], '未上菜退菜'],
        [['refund_served'], '已上菜退菜（需店长+）'],
      ]),
      flag('反结账', 'reverse_checkout', '允许反结账（需店长+）'),
      flag('加菜', 'add_dish', '允许加菜'),
    ],
  },
  {
    title: '收银权限',
    fields: [
      flag('整单打折', 'order_discount', '允许整单打折'),
      flag('单品打折', 'item_discount', '允许单品打折'),
      flag('免单', 'free_order', '允许免单（需老板设定）'),
      flag('抹零', 'wipe_zero', '允许抹零'),
      flag('赠菜', 'gift_dish', '允许赠菜'),
      flag('临时菜品', 'temp_dish', '允许添加临时菜品'),
      flag('删除已上菜', 'delete_served_dish', '删除已上菜菜品（需店长+）'),
    ],
  },
  {
    title: '会员权限',
    fields: [
      flag('会员创建', 'member_create', '快速创建会员'),
      flag('会员编辑', 'member_edit', '编辑会员信息'),
      flag('会员充值', 'balance_recharge', '允许会员充值'),
      flag('储值退款', 'balance_refund', '允许储值退款（需老板设定）'),
      flag('等级调整', 'change_level', '修改会员等级'),
    ],
  },
  {
    title: '桌台权限',
    fields: [
      list('桌台操作', 'table', [
        ...labelled('table_merge', 'table_transfer', 'table_split'),
        [['table_manage', 'table_create', 'table_edit', 'table_delete'], '桌台管理（增删改）'],
      ]),
    ],
  },
  {
    title: '菜品权限',
    fields: [
      list(
        '菜品管理',
        'dish',
        labelled(
          'dish_create',
          'dish_edit',
          'dish_delete',
          'dish_import',
          'dish_export',
          'category_manage',
        ),
      ),
    ],
  },
  {
    title: '套餐权限',
    fields: [
      list(
        '套餐管理',
        'combo',
        labelled('combo_create', 'combo_edit', 'combo_delete', 'combo_manage'),
      ),
    ],
  },
  {
    title: '数据权限',
    fields: [
      list(
        '数据查看',
        'data',
        labelled('view_reports', 'view_statistics', 'view_all_orders', 'export_data'),
      ),
    ],
  },
  {
    title: '系统权限',
    fields: [
      list('系统管理', 'system', [
        ...labelled(
          'manage_employees',
          'manage_settings',
          'view_logs',
          'manage_marketing',
          'manage_inventory',
          'manage_print',
          'manage_reservation',
          'manage_online_payment',
        ),
        [['manage_backup'], '备份还原（仅老板）'],
      ]),
    ],
  },
]

type PermissionField =
  { label: string; list: List; boxes: Box[] } | { label: string; flag: Flag; text: string }

/** The boxes of the permission editor. */
export const permissionSections: { title: string; fields: PermissionField[] }[] = sections

type Field = (typeof sections)[number]['fields'][number]
type CodeWithBox = Field extends infer Each
  ? Each extends { flag: infer Code }
    ? Code
    : Each extends { boxes: Box<infer Code>[] }
      ? Code
      : never
  : never

/** The editor leaves them as they are stored. A new right gets a box, or its place here. */
const withoutBox: Record<Exclude<PermissionCode, CodeWithBox>, true> = {
  cancel_order: true,
  member_delete: true,
  points_adjust: true,
  points_exchange: true,
  table_status: true,
  table_layout: true,
  table_checkout: true,
}

const codesWithBox = new Set(
  Object.keys(PERMISSION_LABELS).filter((code) => !Object.hasOwn(withoutBox, code)),
)

const parse = (text: string | null): unknown => parseJson(text || '{}')

/**
 * Stored rights as the editor changes them. Upgrades and head office also grant codes elsewhere
 * than in their own place; those with a box move there, since unticking could not take them away
 * otherwise.
 */
export function editableBuckets(text: string | null): PermissionBuckets {
  const stored = parse(text)
  if (Array.isArray(stored)) return stored.includes('all') ? everything() : codesToBuckets(stored)
  if (typeof stored !== 'object' || stored === null) return emptyBuckets()

  const buckets = emptyBuckets()
  const held = buckets as Record<string, unknown>
  for (const [key, value] of Object.entries(stored)) {
    if (codesWithBox.has(key)) continue
    if (Array.isArray(value)) held[key] = value.filter((code) => !codesWithBox.has(code))
    else if (!Array.isArray(held[key])) held[key] = value
  }
  for (const code of codesWithBox) if (grants(stored, code)) grant(buckets, code)
  // The old name of the three, which accounts from before its box lack.
  const ofTables: PermissionCode[] = ['table_create', 'table_edit', 'table_delete']
  if (ofTables.every((code) => grants(stored, code))) grant(buckets, 'table_manage')
  return buckets
}

/** The names of stored rights, in their stored order. */
export function permissionSummary(text: string | null): string[] {
  const stored = parse(text)
  if (typeof stored !== 'object' || stored === null) return []
  if (Array.isArray(stored) && stored.includes('all')) return ['全部权限']
  const codes = Array.isArray(stored)
    ? stored
    : Object.entries(stored).flatMap(([key, value]) =>
        Array.isArray(value) ? value : value === true ? [key] : [],
      )
  return codes
    .filter((code) => Object.hasOwn(PERMISSION_LABELS, code))
    .map((code) => PERMISSION_LABELS[code as PermissionCode])
}

export function needsPermissionInit(text: string | null): boolean {
  const stored = parse(text)
  if (Array.isArray(stored)) return stored.length === 0
  return typeof stored !== 'object' || stored === null || !('menus' in stored)
}
