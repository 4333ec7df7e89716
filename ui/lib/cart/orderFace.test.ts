import { beforeEach, describe, expect, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { emptyCart, type CartState } from './cart'
import { dishLine } from './cartOperations'
import { holdsChanges } from './orderFace'
import { readResumedOrder } from './resumedOrder'
import { packCart, unpackCart } from './savedCart'
import { resumeOrder } from './storedCart'

let db: Connection
const cola = dishLine({ id: 3, name: '可乐', price: 0 }, { is_gift: 1, full_gift_activity_id: 7 })

beforeEach(() => {
  db = migratedDatabase()
  db.exec(`
    INSERT INTO tables (id, number) VALUES (3, 'A1');
    INSERT INTO members (id, phone, name) VALUES (8, '13800000000', '王芳');
    INSERT INTO orders (id, order_no, table_id, member_id, guest_count, discount_rate, status)
      VALUES (11, 'R1', 3, 8, 2, 0.9, 'confirmed'), (12, 'R2', 3, 8, 2, 0.9, 'pending');
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, is_gift, full_gift_activity_id)
      VALUES (11, 'R1', 1, '鱼', 68, 1, 0, NULL), (11, 'R1', 2, '肉', 40, 0.5, 0, NULL), (11, 'R1', 3, '可乐', 0, 1, 1, 7)`)
})

/** The cart with the order, as a restart would bring it back. */
async function takeBack(id = 11): Promise<CartState> {
  const cart = emptyCart()
  resumeOrder(cart, (await readResumedOrder(queryRowsOf(db), id))!)
  return unpackCart(packCart(cart, 0))!
}

describe('an order in the cart is changed', () => {
  test.each<[string, (cart: CartState) => unknown]>([
    ['a dish that went', (cart) => cart.cartItems.shift()],
    ['a dish that came', (cart) => cart.cartItems.push(dishLine({ id: 1, name: '鱼', price: 68 }))],
    ['a new weight', (cart) => (cart.cartItems[1].quantity = 0.6)],
    ['a dish that is given away', (cart) => (cart.cartItems[0].is_gift = 1)],
    ['the discount of a dish', (cart) => (cart.cartItems[0].discount_rate = 8)],
    ['a full gift that nobody wants', (cart) => cart.cartItems.pop()],
    ['a guest more', (cart) => cart.guestCount++],
    ['another rate', (cart) => (cart.discountRate = 10)],
    ['some fen less', (cart) => (cart.wipeZeroAmount = 0.5)],
    ['a free order', (cart) => (cart.isFreeOrder = true)],
    ['a member who left', (cart) => (cart.currentMember = null)],
    ['a table', (cart) => (cart.currentTable = { id: 4, number: 'A2' })],
  ])('by %s', async (_, change) => {
    const cart = await takeBack()
    change(cart)
    expect(holdsChanges(cart)).toBe(true)
  })

  test.each<[string, (cart: CartState) => unknown]>([
    ['a look', () => {}],
    [
      'marks',
      (cart) => Object.assign(cart.cartItems[0], { serving_status: 1, kitchen_printed: 1 }),
    ],
    ['other places', (cart) => cart.cartItems.reverse()],
    ['a member read anew', (cart) => (cart.currentMember = { id: 8, name: '王芳', balance: 5 })],
    ['a coupon that only the checkout takes', (cart) => (cart.pointsDeductionEnabled = true)],
    [
      'a full gift that is no longer due',
      (cart) => (cart.cartItems.pop(), (cart.fullGiftId = null)),
    ],
    ['a full gift that came', (cart) => cart.cartItems.push({ ...cola, full_gift_activity_id: 9 })],
  ])('not by %s', async (_, change) => {
    const cart = await takeBack()
    change(cart)
    expect(holdsChanges(cart)).toBe(false)
  })

  test('not by having no dishes, whose discount ends with them', async () => {
    expect(holdsChanges(await takeBack(12))).toBe(false)
  })
})

test('a new cart is lost with its first dish, not with its table or a full gift', () => {
  const cart = { ...emptyCart(), currentTable: { id: 3, number: 'A1' }, cartItems: [cola] }
  expect(holdsChanges(cart)).toBe(false)
  cart.cartItems.push(dishLine({ id: 1, name: '鱼', price: 68 }))
  expect(holdsChanges(cart)).toBe(true)
})
