/*
 * Checks grants against both shapes of stored rights, the list of codes and the object by area,
 * and pins how many codes the labels and the role templates hold.
 */
import { expect, test } from 'vitest'
import {
  grants,
  MENU_PERMISSIONS,
  PERMISSION_LABELS,
  ROLE_PERMISSIONS,
  TABLE_PERMISSIONS,
} from './permissions'

test.each([
  [['add_dish'], 'add_dish', true],
  [['add_dish'], 'wipe_zero', false],
  [['all'], 'wipe_zero', true],
  [{ menus: ['menu_cashier'], order_discount: true }, 'menu_cashier', true],
  [{ menus: ['menu_cashier'], order_discount: true }, 'order_discount', true],
  [{ order_discount: 'true' }, 'order_discount', false],
  [{ member: ['member_edit'] }, 'member_edit', true],
  [{}, 'add_dish', false],
  [null, 'add_dish', false],
])('%j grants %s: %s', (stored, code, granted) => {
  expect(grants(stored, code)).toBe(granted)
})

test('the templates have the rights that accounts in the field were given', () => {
  expect(Object.keys(PERMISSION_LABELS)).toHaveLength(70)
  expect([MENU_PERMISSIONS.combos, TABLE_PERMISSIONS.table_merge]).toEqual([
    'menu_combos',
    'table_merge',
  ])
  // 66 is the 70 labelled codes less cancel_order, points_adjust, table_delete and table_manage,
  // so a new code in a group that the template spreads moves both numbers.
  expect(ROLE_PERMISSIONS.店长).toHaveLength(66)
  expect(ROLE_PERMISSIONS.收银员).toHaveLength(19)
  expect(ROLE_PERMISSIONS.服务员).toHaveLength(8)
})
