import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { GuardedStatement } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import { noPromotions } from '@/ui/lib/marketing/promotions'
import { readFeeConfigs } from '@/ui/lib/orders/fees'
import type { PricingRules } from '@/ui/lib/pricing/priceCart'
import { defaultCashierSettings } from '@/ui/lib/settings/cashierSettings'
import { reconcileTableStatuses } from '@/ui/lib/tables/tableStatus'
import { emptyCart, type CartState, type ResumedOrder } from './cart'
import { clearMember, dishLine } from './cartOperations'
import { readResumedOrder } from './resumedOrder'
import { readLastOrder, reuseOrder } from './reuseOrder'
import { packCart, unpackCart } from './savedCart'
import {
  clearedTooLateMessage,
  clearOrderStatements,
  deleteHeldOrderStatements,
  findMissingChoice,
  holdOrderStatements,
  placeOrderStatements,
  resumeOrder,
  type StoredCart,
} from './storedCart'

const now = '2026-03-01 12:30:05'
const noodles = { id: 501, name: '牛肉面', price: 50, status: 1 }
const rules: PricingRules = {
  ...noPromotions(),
  pointsDeductionConfig: { enabled: true, ratio: 100 },
  feeConfigs: [],
  seatedTables: [],
}

let db: Connection
const all = (sql: string) => db.prepare(sql).all()
const tables = () => all('SELECT status FROM tables ORDER BY id').map(({ status }) => status)
const run = (statements: GuardedStatement[]) => runStatements(db, statements)

const cartOf = (values: Partial<CartState>): CartState => ({
  ...emptyCart(),
  cartItems: [dishLine(noodles, { quantity: 2 })],
  ...values,
})
const store = (cart: CartState, values: Partial<StoredCart> = {}): StoredCart => ({
  cart,
  rules,
  orderNo: cart.resumedOrderNo ?? 'N1',
  now,
  operatorId: 1,
  ...values,
})

beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  db = migratedDatabase()
  db.exec(`
    INSERT INTO tables (id, number, status) VALUES (3, '3', 1), (4, '4', 0), (5, '5', 2), (6, '6', 3);
    INSERT INTO orders (id, order_no, table_id, status, updated_at)
      VALUES (11, 'R1', 3, 'confirmed', '2026-03-01 12:00:00');
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, status)
      VALUES (11, 'R1', 501, '牛肉面', 50, 1, 2), (11, 'R1', 501, '牛肉面', 50, 1, 0)`)
})

const resumed: ResumedOrder = {
  orderNo: 'R1',
  orderId: 11,
  updatedAt: '2026-03-01 12:00:00',
  orderStatus: 'confirmed',
  table: { id: 3, number: '3' },
  member: null,
  guestCount: 2,
  discountRate: 10,
  wipeZero: 0,
  items: [dishLine(noodles, { order_item_id: 2, serving_status: 0, kitchen_printed: 0 })],
}

describe('a new order', () => {
  it('is placed with its amounts and fees, without the coupon that only the checkout takes', () => {
    const reduction = {
      id: 1,
      name: '满100减10',
      condition_amount: 100,
      reduce_amount: 10,
      dish_ids: null,
      stackable: 1,
    }
    const fee = { fee_config_id: 1, fee_name: '茶位', fee_type: 'fixed', config_amount: 2 }
    const cart = cartOf({
      orderMode: 'dine_in',
      currentTable: { id: 4, number: '4' },
      guestCount: 2,
      discountRate: 8.8,
      selectedCoupon: {
        id: 9,
        coupon_id: 9,
        name: '券',
        type: 'cash',
        discount_value: 20,
        condition_amount: null,
        stackable: 1,
      },
    })
    const offers = { fullReduceActivities: [reduction], feeConfigs: [{ ...fee, apply_to: 'all' }] }
    run(placeOrderStatements(store(cart, { rules: { ...rules, ...offers } })))

    expect(all(`SELECT * FROM orders WHERE order_no = 'N1'`)).toMatchObject([
      {
        table_id: 4,
        guest_count: 2,
        original_amount: 100,
        discount_rate: 0.88,
        discount_amount: 12,
        final_amount: 80,
        status: 'confirmed',
        order_time: now,
        updated_at: now,
        employee_id: 1,
      },
    ])
    expect(all('SELECT order_no, amount FROM order_additional_fees')).toEqual([
      { order_no: 'N1', amount: 2 },
    ])
    expect(tables()).toEqual([1, 1, 2, 3])
  })

  it('may be held without the table that placing asks for, and without a deleted member', () => {
    const cart = cartOf({ orderMode: 'dine_in', currentMember: { id: 8, name: '李雷' } })
    expect(findMissingChoice(cart)).toBe('请先选择桌台')
    run(holdOrderStatements(store(cart)))
    expect(all(`SELECT status, table_id, member_id FROM orders WHERE order_no = 'N1'`)).toEqual([
      { status: 'pending', table_id: null, member_id: null },
    ])
  })
})

it('gives a takeaway order its number when it is placed, and to none twice', async () => {
  const numbers = () =>
    all('SELECT customer_no FROM orders WHERE id > 11 ORDER BY id').map((row) => row.customer_no)
  const takeBack = async (id: number) => {
    const cart = emptyCart()
    resumeOrder(cart, (await readResumedOrder(queryRowsOf(db), id))!)
    return cart
  }
  run(holdOrderStatements(store(cartOf({}))))
  run(placeOrderStatements(store(cartOf({}), { orderNo: 'N2' })))
  run(
    placeOrderStatements(
      store(cartOf({ currentTable: { id: 4, number: '4' } }), { orderNo: 'N3' }),
    ),
  )
  expect(numbers()).toEqual([null, 'A0001', null])

  const held = await takeBack(12)
  db.exec(`UPDATE orders SET updated_at = 'elsewhere' WHERE id = 12`)
  expect(() => run(placeOrderStatements(store(held)))).toThrow('已在其他窗口')
  run(placeOrderStatements(store(await takeBack(13))))
  run(holdOrderStatements(store(await takeBack(13))))
  run(placeOrderStatements(store(await takeBack(13))))
  run(placeOrderStatements(store(await takeBack(12))))
  expect(numbers()).toEqual(['A0002', 'A0001', null])
})

describe('an order taken back', () => {
  it('without a table is takeaway, whatever the till was set to', () => {
    const cart = cartOf({ orderMode: 'dine_in' })
    resumeOrder(cart, { ...resumed, table: null })
    expect(cart.orderMode).toBe('takeout')
  })

  it('loses its member’s rate with the member, or a stranger would have it', () => {
    const cart = cartOf({})
    const member = { id: 7, name: '王芳', discount: 0.88 }
    resumeOrder(cart, { ...resumed, member, discountRate: 8.8 })
    const reloaded = unpackCart(packCart(cart, 1))!
    for (const taken of [cart, reloaded]) {
      clearMember(taken)
      expect(taken.discountRate).toBe(10)
    }
  })

  it('is placed anew with its returned line and the marks made meanwhile, and leaves a table it moved from', () => {
    const cart = cartOf({ isFreeOrder: true, discountRate: 5 })
    resumeOrder(cart, resumed)
    expect(cart).toMatchObject({ isFreeOrder: false, discountRate: 10, orderMode: 'dine_in' })

    db.exec('UPDATE order_items SET serving_status = 1, kitchen_printed = 1 WHERE id = 2')
    cart.currentTable = { id: 4, number: '4' }
    run(placeOrderStatements(store(cart)))
    expect(
      all('SELECT order_id, status, serving_status, kitchen_printed FROM order_items ORDER BY id'),
    ).toEqual([
      { order_id: 11, status: 2, serving_status: 0, kitchen_printed: 0 },
      { order_id: 11, status: 0, serving_status: 1, kitchen_printed: 1 },
    ])
    expect(tables()).toEqual([0, 1, 2, 3])
  })

  it('is refused when another window changed it meanwhile, and nothing is written', () => {
    const [first, second] = [cartOf({}), cartOf({})]
    resumeOrder(first, resumed)
    resumeOrder(second, resumed)
    run(holdOrderStatements(store(first)))
    const before = all('SELECT * FROM orders, order_items, tables')
    expect(() => run(placeOrderStatements(store(second, { now: '2026-03-01 12:31:00' })))).toThrow(
      '该订单已在其他窗口被取用或修改，请刷新后重新取单',
    )
    expect(all('SELECT * FROM orders, order_items, tables')).toEqual(before)
  })

  it('from outside keeps its price until it is edited', () => {
    const storedAmounts = { originalAmount: 50, discountAmount: 8, serviceFee: 4, finalAmount: 46 }
    const cart = cartOf({})
    resumeOrder(cart, { ...resumed, storedAmounts })
    const amounts = () => all('SELECT discount_amount, service_fee, final_amount FROM orders')
    // Only the checkout takes points, so choosing them changes nothing yet.
    run(holdOrderStatements(store({ ...cart, pointsDeductionEnabled: true })))
    expect(amounts()).toEqual([{ discount_amount: 8, service_fee: 4, final_amount: 46 }])

    cart.cartItems.push(dishLine(noodles))
    cart.resumedUpdatedAt = now
    run(holdOrderStatements(store(cart)))
    expect(amounts()).toEqual([{ discount_amount: 0, service_fee: 0, final_amount: 100 }])
  })

  it('can be deleted once it is only held, and then leaves the table it was placed at', () => {
    expect(() => run(deleteHeldOrderStatements('R1'))).toThrow('订单已下单')
    expect(tables()).toEqual([1, 0, 2, 3])
    db.exec(`UPDATE orders SET status = 'pending'`)
    run(deleteHeldOrderStatements('R1'))
    expect(all('SELECT id FROM orders UNION SELECT id FROM order_items')).toEqual([])
    expect(tables()).toEqual([0, 0, 2, 3])
  })

  it('is cleared with its lines and frees its table, unless it was closed or changed meanwhile', () => {
    const cart = cartOf({})
    resumeOrder(cart, resumed)
    const clear = () => run(clearOrderStatements('R1', cart))
    const changes = [`status = 'completed'`, `status = 'confirmed', updated_at = '${now}'`]
    for (const change of changes) {
      db.exec(`UPDATE orders SET ${change}`)
      expect(clear).toThrow(clearedTooLateMessage)
      expect(tables()).toEqual([1, 0, 2, 3])
    }

    db.exec(`UPDATE orders SET updated_at = '${resumed.updatedAt}'`)
    clear()
    expect(all('SELECT id FROM orders UNION SELECT id FROM order_items')).toEqual([])
    expect(tables()).toEqual([0, 0, 2, 3])
  })

  it('carries no fees while it holds a combo, and is charged and stored with them after', async () => {
    db.exec(`INSERT INTO order_additional_fees (order_id, order_no, fee_name, fee_type, amount)
             VALUES (11, 'R1', '茶位', 'fixed', 2)`)
    const cart = cartOf({})
    resumeOrder(cart, resumed)
    cart.cartItems = [dishLine(noodles, { combo_id: 1, combo_group_id: 'combo_1' })]
    run(holdOrderStatements(store(cart)))
    expect(all('SELECT id FROM order_additional_fees')).toEqual([])

    db.exec(
      `INSERT INTO additional_fee_configs (name, fee_type, amount) VALUES ('茶位', 'fixed', 3)`,
    )
    const holdAgain = async () => {
      cart.resumedUpdatedAt = now
      const feeConfigs = await readFeeConfigs(queryRowsOf(db))
      run(holdOrderStatements(store(cart, { rules: { ...rules, feeConfigs } })))
      return all('SELECT amount FROM order_additional_fees')
    }
    expect(await holdAgain()).toEqual([])
    cart.cartItems = [dishLine(noodles)]
    expect(await holdAgain()).toEqual([{ amount: 3 }])
  })
})

it('brings tables in line with the open orders, and leaves reserved and disabled ones', async () => {
  db.exec(`UPDATE orders SET table_id = 4`)
  const result = await reconcileTableStatuses(async (sql, params = []) => ({
    success: true,
    data: db.prepare(sql).run(...params),
  }))
  expect(result).toEqual({ released: 1, occupied: 1 })
  expect(tables()).toEqual([0, 1, 2, 3])
})

it('reuses the last order at the prices of today', async () => {
  db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (501, '牛肉面', 50);
    INSERT INTO dish_spec_groups (id, dish_id, group_name) VALUES (1, 501, '份量');
    INSERT INTO dish_spec_items (id, group_id, item_name, price_diff) VALUES (21, 1, '大份', 6.5);
    INSERT INTO orders (id, order_no, created_at) VALUES (10, 'R0', '2999-01-01 00:00:00');
    UPDATE orders SET status = 'completed', employee_id = 1;
    INSERT INTO order_items
      (order_id, order_no, dish_id, dish_name, price, quantity, spec_name, spec_selections, is_gift)
    VALUES (11, 'R1', 501, '牛肉面', 40, 2, '份量: 大份', '{"1":[21]}', 0),
      (11, 'R1', 501, '牛肉面', 40, 1, '份量: 大份', '{"1":[21]}', 1),
      (11, 'R1', 501, '牛肉面', 40, 1, '份量: 特大', '{"1":[20]}', 0),
      (11, 'R1', 502, '凉菜', 8, 1, NULL, NULL, 0), (11, 'R1', 503, '烤鸭', 99, 1, NULL, NULL, 0),
      (11, 'R1', 504, '鲈鱼', 68, 2, NULL, NULL, 0);
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, remark)
    VALUES (11, 'R1', 501, '牛肉面', 40, 1, '花生过敏');
    INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, is_gift, full_gift_activity_id)
    VALUES (11, 'R1', 501, '牛肉面', 0, 1, 1, 7)`)
  const order = await readLastOrder(queryRowsOf(db), 1)
  const cart = cartOf({ cartItems: [dishLine(noodles)] })
  const duck = { id: 503, name: '烤鸭', price: 99, status: 0 }
  const fish = { id: 504, name: '鲈鱼', price: 68, status: 1, stock_enabled: 1, stock: 1 }
  const stock = { ...defaultCashierSettings().stock, stock_shortage_action: 'forbid' as const }
  expect(reuseOrder(cart, order!, [noodles, duck, fish], stock)).toEqual({
    added: 4,
    warnings: [
      '菜品"牛肉面"的规格已变更，跳过',
      '菜品"凉菜"已删除或不存在，跳过',
      '菜品"烤鸭"已沽清，跳过',
      '菜品"鲈鱼"库存不足，跳过',
    ],
  })
  expect(cart.cartItems).toMatchObject([
    { price: 50, quantity: 2, spec_text: null },
    { price: 56.5, quantity: 3, spec_text: '份量: 大份', is_gift: 0 },
    { price: 50, quantity: 1, remark: '花生过敏' },
  ])
})
