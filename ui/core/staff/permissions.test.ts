/*
 * Checks how role and stored permissions together decide what somebody may do. Each test signs a
 * made-up user in to a fresh store and asks the helpers, without a database.
 */
import { createPinia, setActivePinia } from 'pinia'
import { beforeEach, expect, test, vi } from 'vitest'
import {
  canRefundDish,
  canReverseCheckout,
  canTakeOffDish,
  hasMenuPermission,
  hasPermission,
} from './permissions'
import { useUserStore } from './user'

beforeEach(() => {
  // Takes writes and keeps nothing. With the new Pinia below, each test starts with nobody signed
  // in, which the first one relies on.
  vi.stubGlobal('localStorage', { setItem() {}, removeItem() {} })
  setActivePinia(createPinia())
})

const signIn = (role: string, permissions: string[] | Record<string, unknown>) =>
  useUserStore().setUser({ id: 1, username: 'u', name: 'U', role, permissions })

const answers = () => ({
  unserved: canRefundDish(),
  served: canRefundDish(true),
  reverse: canReverseCheckout(),
  orders: hasMenuPermission('menu_orders'),
})

test('nobody may do anything', () => {
  expect(answers()).toEqual({ unserved: false, served: false, reverse: false, orders: false })
})

// The owner passes by role alone. The manager's role adds served refunds and reversals but not
// unserved refunds, and 'all' in the list grants a waiter everything asked here.
test.each([
  ['老板', {}, { unserved: true, served: true, reverse: true, orders: true }],
  ['店长', {}, { unserved: false, served: true, reverse: true, orders: false }],
  ['收银员', ['refund_unserved'], { unserved: true, served: false, reverse: false, orders: false }],
  ['服务员', ['all'], { unserved: true, served: true, reverse: true, orders: true }],
])('%s with %j', (role, stored, expected) => {
  signIn(role, stored)
  expect(answers()).toEqual(expected)
})

// 'refund_served' allows neither, because at the till a served dish needs the right to delete it.
test.each([
  ['refund_unserved', [true, false]],
  ['refund_served', [false, false]],
  ['delete_served_dish', [false, true]],
])('at the till %s takes off waiting and served dishes: %j', (right, expected) => {
  signIn('收银员', [right])
  expect([false, true].map(canTakeOffDish)).toEqual(expected)
})

test('a list of menus alone decides about menus', () => {
  // The two entries disagree on purpose: `hasMenuPermission` goes by `menus`, while
  // `hasPermission` finds `menu_orders: true`.
  signIn('收银员', { menus: ['menu_cashier'], menu_orders: true })
  expect(hasMenuPermission('menu_cashier')).toBe(true)
  expect(hasMenuPermission('menu_orders')).toBe(false)
  expect(hasPermission('menu_orders')).toBe(true)
})
