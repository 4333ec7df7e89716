import { expect, test } from 'vitest'
import {
  codesToBuckets,
  editableBuckets,
  needsPermissionInit,
  permissionSections,
  permissionSummary,
  roleDefaultBuckets,
} from './permissionBuckets'
import { grants, PERMISSION_LABELS, ROLE_PERMISSIONS } from './permissions'

const codes = Object.keys(PERMISSION_LABELS)
const granted = (stored: unknown) => codes.filter((code) => grants(stored, code))

test('codes are sorted into their areas, in a fixed order of keys', () => {
  const stored = codesToBuckets([
    'points_exchange',
    'menu_cashier',
    'refund_served',
    'balance_refund',
    'view_logs',
    'view_reports',
    'table_layout',
    'view_reports',
    'all',
  ])
  expect(stored).toMatchObject({
    menus: ['menu_cashier'],
    refund: ['refund_served'],
    balance_refund: true,
    add_dish: false,
    table: ['table_layout'],
    data: ['points_exchange', 'view_reports'],
    system: ['view_logs'],
  })
  expect(JSON.stringify(stored)).toMatch(
    /^{"menus":.*"refund":.*"reverse_checkout":.*"points_adjust":false,"table":.*"system":/,
  )
})

test.each(['店长', '收银员', '服务员'] as const)('%s keeps every right of its template', (role) => {
  expect(granted(roleDefaultBuckets(role)).sort()).toEqual([...ROLE_PERMISSIONS[role]].sort())
})

test('an owner starts with the 69 rights of owners in the field, an unknown role with none', () => {
  expect(granted(roleDefaultBuckets('老板'))).toHaveLength(69)
  expect(granted(roleDefaultBuckets('学徒'))).toEqual([])
})

test('rights granted in odd places get their box, and those without one stay as they are', () => {
  const stored = {
    menus: ['menu_cashier', 'manage_print'],
    member: ['member_edit', 'points_exchange'],
    manage_backup: true,
    wipe_zero: 'true',
    points_adjust: true,
    table: ['table_merge', 'table_layout'],
    from_head_office: { since: 3 },
  }
  const buckets = editableBuckets(JSON.stringify(stored))
  expect(buckets).toMatchObject({
    menus: ['menu_cashier'],
    member: ['points_exchange'],
    member_edit: true,
    wipe_zero: false,
    points_adjust: true,
    table: ['table_layout', 'table_merge'],
    system: ['manage_print', 'manage_backup'],
    from_head_office: { since: 3 },
  })
  expect(granted(buckets)).toEqual(granted(stored))

  buckets.system = []
  expect(grants(buckets, 'manage_backup')).toBe(false)
})

test.each([['["all"]', codes.length] as const, ['["add_dish","old_code"]', 1], ['', 0], ['{', 0]])(
  'stored as %s, the editor shows %i rights',
  (text, count) => {
    expect(granted(editableBuckets(text))).toHaveLength(count)
  },
)

test('every box changes the list that its right is stored in', () => {
  for (const field of permissionSections.flatMap(({ fields }) => fields)) {
    if ('flag' in field) continue
    const codes = field.boxes.flatMap(([codes]) => codes)
    expect(codesToBuckets(codes)[field.list]).toEqual(codes)
  }
})

test.each([
  ['["all"]', ['全部权限'], false],
  ['["wipe_zero","old_code","add_dish"]', ['抹零', '加菜'], false],
  ['{"table":["table_merge"],"add_dish":true,"wipe_zero":false}', ['并台', '加菜'], true],
  ['{"menus":[]}', [], false],
  ['[]', [], true],
  ['null', [], true],
  ['{', [], true],
  [null, [], true],
])('%s reads as %j, to be set up: %s', (text, labels, toSetUp) => {
  expect(permissionSummary(text)).toEqual(labels)
  expect(needsPermissionInit(text)).toBe(toSetUp)
})
