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

export function roleDefaultBuckets(role: string): PermissionBuckets {
  const template = ROLE_PERMISSIONS[role as Role] ?? []
  return template === 'all' ? everything() : codesToBuckets(template)
}

type Box = [code: PermissionCode, text: string]

type PermissionField =
  { label: string; list: List; boxes: Box[] } | { label: string; flag: Flag; text: string }

const flag = (label: string, code: Flag, text: string) => ({ label, flag: code, text })

const labelled = (...codes: PermissionCode[]) =>
  codes.map((code): Box => [code, PERMISSION_LABELS[code]])

/** The boxes of the permission editor; some rights have none and are left as they are. */
export const permissionSections: { title: string; fields: PermissionField[] }[] = [
  {
    title: '菜单访问权限',
    fields: [
      {
        label: '可访问菜单',
        list: 'menus',
        boxes: labelled(...(Object.keys(MENU_PERMISSIONS) as PermissionCode[])),
      },
    ],
  },
  {
    title: '订单权限',
    fields: [
      {
        label: '退菜权限',
        list: 'refund',
        boxes: [
          ['refund_unserved', '未上菜退菜'],
          ['refund_served', '已上菜退菜（需店长+）'],
        ],
      },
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
      {
        label: '桌台操作',
        list: 'table',
        boxes: [
          ...labelled('table_merge', 'table_transfer', 'table_split'),
          ['table_manage', '桌台管理（增删改）'],
        ],
      },
    ],
  },
  {
    title: '菜品权限',
    fields: [
      {
        label: '菜品管理',
        list: 'dish',
        boxes: labelled(
          'dish_create',
          'dish_edit',
          'dish_delete',
          'dish_import',
          'dish_export',
          'category_manage',
        ),
      },
    ],
  },
  {
    title: '套餐权限',
    fields: [
      {
        label: '套餐管理',
        list: 'combo',
        boxes: labelled('combo_create', 'combo_edit', 'combo_delete', 'combo_manage'),
      },
    ],
  },
  {
    title: '数据权限',
    fields: [
      {
        label: '数据查看',
        list: 'data',
        boxes: labelled('view_reports', 'view_statistics', 'view_all_orders', 'export_data'),
      },
    ],
  },
  {
    title: '系统权限',
    fields: [
      {
        label: '系统管理',
        list: 'system',
        boxes: [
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
          ['manage_backup', '备份还原（仅老板）'],
        ],
      },
    ],
  },
]

const codesWithBox = new Set<string>(
  permissionSections
    .flatMap(({ fields }) => fields)
    .flatMap((field) => ('flag' in field ? field.flag : field.boxes.map(([code]) => code))),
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
