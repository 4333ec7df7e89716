/*
 * Drives the till's cart and its open orders against a real database connection and checks three
 * things after each scenario: the stored rows, the messages shown, and what was sent to the
 * kitchen. A fake print bridge records jobs at once but holds back their success until the test
 * releases it, so a test can act while a ticket is still printing. Most scenarios place or hold an
 * order, take it back from the database into the cart, change it and store it again. The recorded
 * state is shared by the whole module and set up anew before each test.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import type { Connection } from '@/host/db/connection'
import type { PrintJob } from '@/host/services/printing/printJob'
import { loseAnswer, openPageBridge } from '@/testing/pageBridge'
import { dbQuery } from '@/ui/core/database'
import { leftToStaff } from '@/ui/core/leftToStaff'
import { autoPrintKitchenOrder, ticketUnderWay } from '@/ui/core/printing/kitchenTickets'
import { useUserStore } from '@/ui/core/staff/user'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { defaultCashierSettings } from '@/ui/lib/settings/cashierSettings'
import type { Table } from '@/ui/lib/tables/table'
import { submitAddDishes, submitMergeTables } from '@/ui/pages/tables/orderActions'
import { useCart } from './useCart'
import { useOpenOrders, type LeaveAnswer } from './useOpenOrders'

/**
 * `vi.mock` is moved above the imports, so its factory can only use variables that `vi.hoisted`
 * creates just as early. Confirmation boxes land in the same array as plain messages and resolve
 * at once, which means that each one is answered with yes.
 */
const told = vi.hoisted(() => [] as string[])
vi.mock('element-plus', () => {
  const tell = (text: string) => void told.push(text)
  return {
    ElMessage: { success: tell, info: tell, warning: tell, error: tell },
    ElMessageBox: { confirm: async (text: string) => tell(text) },
  }
})

let db: Connection
let page: EffectScope
let cashier: ReturnType<typeof useCart>
let orders: ReturnType<typeof useOpenOrders>
/** The dishes of each ticket and each notice with its title, as they were sent. */
let kitchen: string[]
/**
 * Releases the print jobs of the current test. A second call does nothing, because the promise
 * behind it is already resolved.
 */
let letPrint: () => void
/**
 * What the till is told when it asks whether a changed order may be left. It keeps its value
 * between tests, so a test that expects a question sets it first.
 */
let answer: LeaveAnswer
let questions: number

/**
 * Each dish costs 10 here, which the expected amounts below rely on.
 */
const order = (name: string, quantity = 1) =>
  cashier.addTempDish({ name, price: 10, quantity, remark: '' })
const stored = () =>
  db.prepare('SELECT id, order_no FROM orders ORDER BY id').all<{ id: number; order_no: string }>()
/** What the log has of returned dishes. */
const returns = () =>
  db
    .prepare("SELECT details FROM operation_logs WHERE action = '退菜' AND type = 'fund'")
    .all<{ details: string }>()
    .map(({ details }) => details)
/**
 * Reads the order with the lowest id afresh, so the cart gets the rows and the `updated_at` stamp
 * that the database has now. At least one order must be stored.
 */
const takeBack = async () =>
  cashier.applyResumedOrder((await readResumedOrder(dbQuery, stored()[0].id))!)

beforeEach(() => {
  for (const name of ['debug', 'error'] as const)
    vi.spyOn(console, name).mockImplementation(() => {})
  db = openPageBridge()
  db.exec(`INSERT INTO printers (name, type, status) VALUES ('厨房', 'kitchen', 1)`)
  kitchen = []
  // Emptied in place, since the mocked message functions hold on to this very array.
  told.length = 0
  // One promise serves the whole test: jobs sent before `letPrint` wait for it, and jobs sent
  // afterwards succeed without delay.
  const printed = new Promise<void>((resolve) => (letPrint = resolve))
  Object.assign(window.mensaro, {
    table: { notifyChanged() {} },
    print: {
      addHistory: async () => ({ success: false }),
      async dispatch({ notice, orderData }: PrintJob) {
        // A job with a notice is written as its title and its dish lines, such as "退菜通知 菜品：鱼 x2";
        // one without dish lines leaves just the title. An ordinary ticket has no notice and
        // becomes its dish names joined by commas. Quantities on ordinary tickets are not
        // recorded.
        const dishes = notice?.lines!.filter((text) => text.startsWith('菜品'))
        kitchen.push(
          dishes
            ? [notice!.title, ...dishes].join(' ')
            : orderData!.items!.map((item) => item.dish_name).join(),
        )
        // The entry is pushed before this wait, so `kitchen` tells what was sent, not what has
        // come out.
        await printed
        return { success: true }
      },
    },
  })
  // A waiter who may take back dishes that were not served yet, and nothing more. Tests that need
  // other rights replace the role or the permissions.
  useUserStore().userInfo = {
    id: 1,
    username: 'w',
    name: '小王',
    role: '服务员',
    permissions: ['refund_unserved'],
  }
  // Outside a component nothing would end the watchers that the cart creates; the scope collects
  // them so that `page.stop()` can.
  page = effectScope()
  cashier = page.run(() => useCart())!
  questions = 0
  orders = useOpenOrders(
    cashier,
    () => {},
    async () => (questions++, answer),
  )
})
afterEach(() => {
  // Jobs that still wait are let go first, so none hangs on after its test.
  letPrint()
  page.stop()
})

/**
 * Places the fish together with whatever already lies in the cart, then takes the order back. It
 * waits until the ticket has been sent, not until it is out: unless `letPrint` was called before,
 * the ticket is still printing on return.
 */
async function placeAndTakeBack(fish = 1) {
  order('鱼', fish)
  await orders.placeOrder()
  await vi.waitUntil(() => kitchen.length)
  await takeBack()
  return stored()[0].order_no
}

test('a second order at a table pays none of the fixed fees again', async () => {
  db.exec(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to)
           VALUES ('茶位', 'per_guest', 2, 'all'), ('服务', 'percentage', 10, 'all');
           INSERT INTO tables (id, number, type, service_fee_enabled, service_fee_type, service_fee)
           VALUES (5, 'B1', '包间', 1, 'fixed', 20)`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  cashier.cart.guestCount = 3
  order('鱼')
  await orders.placeOrder()
  order('汤')
  await orders.placeOrder()
  // The first order pays 10 for the fish, 20 for the room, 2 × 3 guests = 6 and 10% of the dish,
  // 1, which makes 37. The second pays 10 for the soup and again its own 10%, but neither the room
  // nor the guests.
  expect(db.prepare('SELECT final_amount FROM orders ORDER BY id').all()).toEqual([
    { final_amount: 10 + 20 + 6 + 1 },
    { final_amount: 11 },
  ])
  // The total is worked out again from the stored order, and the fixed fees must not slip back in
  // when that happens.
  cashier.applyResumedOrder((await readResumedOrder(dbQuery, stored()[1].id))!)
  await cashier.settled()
  expect(cashier.price.value.finalAmount).toBe(11)
})

test.each(['before', 'after'])(
  'a dish whose ticket comes out %s the cart is stored again is cooked once',
  async (when) => {
    const orderNo = await placeAndTakeBack()
    if (when === 'before') await Promise.all([letPrint(), ticketUnderWay(orderNo)])
    order('汤')
    await orders.holdOrder()
    // The array is evaluated from left to right, so this second print run begins before the first
    // ticket is released. In the "after" case both are under way at once, and the fish must still
    // go out a single time.
    await Promise.all([autoPrintKitchenOrder(orderNo), letPrint()])
    expect(kitchen).toEqual(['鱼', '汤'])
  },
)

test('more of a dish whose ticket comes out while its held order lies in the cart is cooked too', async () => {
  const orderNo = await placeAndTakeBack()
  await orders.holdOrder()
  await takeBack()
  await Promise.all([letPrint(), ticketUnderWay(orderNo)])
  // One fish is already at the kitchen, so going from 1 to 3 sends a ticket for the 2 that are
  // new. They are stored as a row of their own beside the first, as the quantities 1 and 2 below
  // show.
  cashier.setLineQuantity(0, 3)
  await orders.placeOrder()
  await ticketUnderWay(orderNo)
  expect(kitchen).toEqual(['鱼', '鱼'])
  expect(db.prepare('SELECT quantity FROM order_items').all()).toEqual([
    { quantity: 1 },
    { quantity: 2 },
  ])
})

test.each(['is out', 'still prints'])(
  'an order that was placed, held and cleared is called off when its ticket %s',
  async (ticket) => {
    const orderNo = await placeAndTakeBack()
    await orders.holdOrder()
    await takeBack()
    if (ticket === 'is out') await Promise.all([letPrint(), ticketUnderWay(orderNo)])
    await orders.clearCart()
    // In the "still prints" case the order is already gone when its ticket comes out. The kitchen
    // has the fish by then, so the notice has to follow all the same.
    letPrint()
    await vi.waitFor(() => expect(kitchen).toEqual(['鱼', '删单通知']))
  },
)

test.each(['is out', 'still prints'])(
  'what is taken off an order whose ticket %s is called off and logged once, though the answer was lost',
  async (ticket) => {
    const orderNo = await placeAndTakeBack(3)
    if (ticket === 'is out') await Promise.all([letPrint(), ticketUnderWay(orderNo)])
    // Nobody places an order and changes it twice within one second.
    db.exec("UPDATE orders SET updated_at = 'earlier'")
    // Taken back a second time so that the cart knows the stamp just set. With the older stamp the
    // order would count as changed elsewhere and storing it would be refused.
    await takeBack()
    cashier.setLineQuantity(0, 1)
    order('汤')
    // The next write reaches the database, but the page is told that it failed. The second
    // `holdOrder` therefore repeats a change that is already stored and must not call off or log
    // the two fish again.
    loseAnswer()
    await orders.holdOrder()
    await orders.holdOrder()
    letPrint()
    await takeBack()
    await vi.waitFor(() => expect(kitchen).toHaveLength(3))
    // The first entry is the ticket for the three fish. The soup ticket and the notice may arrive
    // in either order, hence the sorting.
    expect(kitchen.slice(1).sort()).toEqual(['汤', '退菜通知 菜品：鱼 x2'])

    cashier.setLineQuantity(1, 2)
    // The extra soup lies on a line of its own, so removing index 0 three times takes off the
    // fish, the stored soup and the extra one. That last soup was never stored and must not show
    // up in the notice, which says x1.
    for (let line = 0; line < 3; line++) await cashier.removeCartLine(0)
    order('茶')
    await orders.placeOrder()
    await vi.waitFor(() => expect(kitchen).toHaveLength(5))
    expect(kitchen.slice(3).sort()).toEqual(['茶', '退菜通知 菜品：鱼 x1 菜品：汤 x1'])
    expect(returns()).toEqual(
      ['鱼 x2', '鱼 x1、汤 x1'].map(
        (dishes) => `订单 ${orderNo} 退菜：${dishes}，原因：收银台修改了订单 (操作员: 小王)`,
      ),
    )
    // The amounts are quantity times price: 2 × 10 for the first change, then 10 for the last fish
    // and 10 for the soup. The repeated write adds no row.
    const counted = 'SELECT dish_name, quantity, refund_amount, operator FROM order_item_refunds'
    expect(db.prepare(counted).all().map(Object.values)).toEqual([
      ['鱼', 2, 20, '小王'],
      ['鱼', 1, 10, '小王'],
      ['汤', 1, 10, '小王'],
    ])
  },
)

// Both cases look like a failure to the page. In the first the write was carried out and just its
// answer was lost, so the till owes the kitchen a notice for one fish. In the second nothing was
// written, and the missing fish was returned by someone else, so the till has nothing to call off.
test.each([
  ['stood', () => loseAnswer(), ['退菜通知 菜品：鱼 x1']],
  [
    'did not, and a return elsewhere',
    () => {
      const failed = { success: false, error: 'database or disk is full' } as const
      vi.spyOn(window.mensaro.db, 'transaction').mockResolvedValueOnce(failed)
    },
    [],
  ],
])('a doubtful write that %s is called off once', async (_, fail, notices) => {
  const orderNo = await placeAndTakeBack(3)
  await Promise.all([letPrint(), ticketUnderWay(orderNo)])
  await takeBack()
  cashier.setLineQuantity(0, 2)
  fail()
  await orders.holdOrder()
  // Makes the database read the same in both cases: two fish and a foreign stamp. The quantity
  // alone thus cannot tell whether the till's own write stood.
  db.exec(`UPDATE order_items SET quantity = 2;
    UPDATE orders SET updated_at = 'elsewhere', final_amount = 99`)
  await takeBack()
  order('茶')
  await orders.placeOrder()
  await vi.waitFor(() => expect(kitchen.sort()).toEqual(['茶', ...notices, '鱼'].sort()))
  expect(returns()).toHaveLength(notices.length)
})

// The last number is how many returns the log should have. Holding an order after it was placed
// does not undo the placing, so the second case still counts a return, while an order that was
// merely held has none.
test.each<[string, ('placeOrder' | 'holdOrder')[], number]>([
  ['placed', ['placeOrder'], 1],
  ['placed and held again', ['placeOrder', 'holdOrder'], 1],
  ['only held', ['holdOrder'], 0],
])('a smaller weight on an order that was %s', async (_, steps, entries) => {
  // Others sit there.
  db.exec(`INSERT INTO tables (id, number, status) VALUES (5, 'A1', 1);
    INSERT INTO dishes (id, name, price, is_weight) VALUES (901, '鲈鱼', 68, 1)`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  cashier.addDishToCart({ dish: { id: 901, name: '鲈鱼', price: 68, status: 1, is_weight: 1 } })
  for (const step of steps) {
    await orders[step]()
    await takeBack()
  }
  // The dish was added with quantity 1, so 0.6 leaves 0.4 to return. The change stays in the cart
  // at first; the log entry is written when the order is stored.
  cashier.setLineQuantity(0, 0.6)
  expect(returns()).toEqual([])
  await orders.holdOrder()
  expect(returns()).toHaveLength(entries)
  if (entries) expect(returns()[0]).toContain('退菜：鲈鱼 x0.4，')
})

test('"+" and then "−" on a placed dish, given away or not, change nothing', async () => {
  // Without `refund_unserved` a placed dish cannot be reduced. The taps below therefore pass only
  // if "−" first takes away what "+" added.
  useUserStore().userInfo!.permissions = ['gift_dish']
  order('茶')
  cashier.toggleLineGift(0)
  await placeAndTakeBack()
  await Promise.all([letPrint(), ticketUnderWay(stored()[0].order_no)])
  await takeBack()
  expect(cashier.cart.cartItems).toMatchObject([{ is_gift: 1 }, { is_gift: 0 }])
  for (const index of [0, 1]) {
    for (let tap = 0; tap < 2; tap++) cashier.increaseLineQuantity(index)
    for (let tap = 0; tap < 2; tap++) await cashier.decreaseLineQuantity(index)
  }
  expect(cashier.cart.cartItems).toMatchObject([{ quantity: 1 }, { quantity: 1 }])
  expect(orders.canPlaceOrder.value).toBe(false)
  // Nothing added is left on this line, so one more tap reaches the placed dish itself and is
  // refused.
  await cashier.decreaseLineQuantity(0)
  expect(told.at(-1)).toBe('您没有未上菜退菜权限')
})

test('the kitchen hears nothing of an order that was only held', async () => {
  order('鱼')
  await orders.holdOrder()
  await takeBack()
  // The order is deleted from the database here, yet no notice is sent, because no ticket ever
  // announced it.
  await orders.clearCart()
  order('汤')
  await orders.placeOrder()
  await vi.waitFor(() => expect(kitchen).toEqual(['汤']))
})

test('an order that was cleared leaves its amount and who did it, and one that stays nothing', async () => {
  const orderNo = await placeAndTakeBack()
  const entries = () =>
    db
      .prepare("SELECT employee_id, type, details FROM operation_logs WHERE action = '删除订单'")
      .all()
  useUserStore().userInfo!.permissions = []
  await orders.clearCart()
  expect(told.at(-1)).toBe('您没有未上菜退菜权限')
  useUserStore().userInfo!.permissions = ['refund_unserved']
  // A stamp other than the one in the cart means that someone else changed the order. Clearing
  // must then leave both the order and the log untouched until the order has been taken back
  // again.
  db.exec("UPDATE orders SET updated_at = 'elsewhere'")
  await orders.clearCart()
  expect([stored().length, entries()]).toEqual([1, []])
  await takeBack()
  await orders.clearCart()
  expect(stored()).toEqual([])
  expect(entries()).toEqual([
    { employee_id: 1, type: 'delete', details: `删除订单 ${orderNo}，金额 ¥10.00 (操作员: 小王)` },
  ])
  letPrint()
  await vi.waitFor(() => expect(kitchen).toEqual(['鱼', '删单通知']))
})

test.each([
  ['come back with undo, as a new order', 0, [{ name: '鱼' }]],
  ['stay away once they were served', 1, []],
])('the dishes of an order that was cleared %s', async (_, serving_status, lines) => {
  await placeAndTakeBack()
  letPrint()
  useUserStore().userInfo!.role = '店长'
  cashier.cart.cartItems[0].serving_status = serving_status
  await orders.clearCart()
  await cashier.settled()
  cashier.undo()
  // The old order has been deleted, so the dishes must not come back under its number. Placing
  // them makes a fresh order with its own ticket after the notice. Served dishes stay away, which
  // leaves nothing to place and no stored order.
  expect(cashier.cart).toMatchObject({ resumedOrderNo: null, cartItems: lines })
  if (lines.length) await orders.placeOrder()
  const cooked = lines.map(({ name }) => name)
  await vi.waitFor(() => expect(kitchen).toEqual(['鱼', '删单通知', ...cooked]))
  expect(stored()).toHaveLength(lines.length)
})

test('clearing an order names the deposit that its party will not find on another bill', async () => {
  const orderNo = await placeAndTakeBack()
  db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1');
    INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
      VALUES (7, 5, '13800000000', '2026-03-01 18:00:00', 300, 1);
    UPDATE orders SET reservation_id = 7`)
  await orders.clearCart()
  expect(told.at(-1)).toContain(
    '押金 ¥300.00 不会抵扣之后的账单，清空后请店长或老板在「预订管理」中退还',
  )
  expect(stored()).toEqual([])
  letPrint()
  await ticketUnderWay(orderNo)
})

test('an order whose answer was lost is placed by the next press, once', async () => {
  loseAnswer()
  order('鱼')
  // The first press stores the order but hears of a failure. The second recognises the stored
  // order and reports its number instead of adding another. The third finds the cart empty.
  for (let press = 0; press < 3; press++) await orders.placeOrder()
  expect(stored()).toHaveLength(1)
  expect(told).toEqual([
    '下单失败：连接已断开',
    `下单成功！订单号：${stored()[0].order_no}，取餐号 A0001`,
    '点菜单为空',
  ])
  await vi.waitFor(() => expect(kitchen).toEqual(['鱼']))
})

test('a placed order goes out again only with what the kitchen lacks', async () => {
  await placeAndTakeBack()
  await vi.waitUntil(() => stored().length)
  letPrint()
  await ticketUnderWay(stored()[0].order_no)
  await takeBack()
  // The ticket is out and nothing was changed, so there is nothing to send. One added soup is
  // enough to allow placing again.
  expect(orders.canPlaceOrder.value).toBe(false)
  order('汤')
  expect(orders.canPlaceOrder.value).toBe(true)
  await orders.placeOrder()
  await vi.waitFor(() => expect(kitchen).toEqual(['鱼', '汤']))
})

describe('an order in the cart', () => {
  const table = (id: number) => db.prepare('SELECT * FROM tables WHERE id = ?').get<CartTable>(id)!
  // These are functions because table 6 is not in the database until `sitAtTable` has run.
  const leaves: Record<string, () => unknown> = {
    外带: () => orders.chooseMode('takeout'),
    'another table': () => orders.chooseTable(table(6)),
  }

  /** The order of table A1, as it was placed. */
  async function sitAtTable() {
    // The order ends up with two dishes, tea and the fish that `placeAndTakeBack` adds. Its ticket
    // is still printing unless the test releases it.
    db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1'), (6, 'A2')`)
    cashier.selectTable(table(5))
    order('茶')
    await placeAndTakeBack()
  }
  // One row per order that has dishes. `dishes` counts rows of `order_items`, not quantities.
  const books = () =>
    db
      .prepare(
        `SELECT table_id, guest_count, COUNT(*) AS dishes FROM orders JOIN order_items USING (order_no)
         GROUP BY order_no`,
      )
      .all()

  test.each(Object.keys(leaves))('stays with its party when %s is chosen', async (chosen) => {
    await sitAtTable()
    await leaves[chosen]()
    expect(cashier.cart).toMatchObject({
      cartItems: [],
      resumedOrderNo: null,
      currentTable: chosen === '外带' ? null : { number: 'A2' },
    })
    expect([questions, books()]).toEqual([0, [{ table_id: 5, guest_count: 1, dishes: 2 }]])
  })

  // The tea is removed in the cart alone, so the stored order loses it just for "store", which
  // leaves 1 dish and sends a notice. "drop" leaves both dishes on the books and moves on to A2,
  // while "stay" keeps the cart at A1.
  test.each<[LeaveAnswer, number, string | undefined]>([
    ['store', 1, 'A2'],
    ['drop', 2, 'A2'],
    ['stay', 2, 'A1'],
  ])('that lost a dish is asked about, and "%s" is heeded', async (choice, dishes, number) => {
    await sitAtTable()
    letPrint()
    await ticketUnderWay(stored()[0].order_no)
    await takeBack()
    expect(orders.canPlaceOrder.value).toBe(false)
    await cashier.removeCartLine(0)
    expect(orders.canPlaceOrder.value).toBe(true)
    answer = choice
    await leaves['another table']()
    expect(questions).toBe(1)
    expect(books()).toEqual([{ table_id: 5, guest_count: 1, dishes }])
    expect(cashier.cart.currentTable?.number).toBe(number)
    if (choice === 'store')
      await vi.waitFor(() => expect(kitchen).toContain('退菜通知 菜品：茶 x1'))
  })

  test('that another window has changed stays in the cart when storing it is refused', async () => {
    await sitAtTable()
    cashier.cart.guestCount = 4
    // Refuses the store that the answer asks for. Leaving must then fail as well, or the changed
    // guest count would be lost with the cart.
    db.exec(`UPDATE orders SET updated_at = 'elsewhere'`)
    answer = 'store'
    expect(await orders.mayLeave()).toBe(false)
    await leaves.外带()
    expect(cashier.cart).toMatchObject({ guestCount: 4, currentTable: { number: 'A1' } })
  })

  test('gets no dishes of the last sale, which begin the next order', async () => {
    useUserStore().userInfo = { id: 1, username: 'w', name: '小王', role: '店长', permissions: [] }
    await sitAtTable()
    const before = books()
    db.exec(`INSERT INTO dishes (id, name, price) VALUES (901, '面', 28);
      INSERT INTO orders (id, order_no, status, employee_id) VALUES (99, 'sold', 'completed', 1);
      INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity)
        VALUES (99, 'sold', 901, '面', 28, 1)`)
    const noodles = { id: 901, name: '面', price: 28, status: 1 }
    // The cart holds the order of table A1 at this point. The noodles must replace it as a new
    // order rather than join it, and since nothing in it was changed, no question is asked.
    await orders.reuseLastOrder([noodles], defaultCashierSettings().stock)
    expect(cashier.cart).toMatchObject({ resumedOrderNo: null, cartItems: [{ name: '面' }] })
    expect([questions, books()[0]]).toEqual([0, before[0]])
  })

  test('of an arrived party is cooked when it is left with its first dishes', async () => {
    db.exec(`INSERT INTO tables (id, number, status) VALUES (5, 'A1', 1), (6, 'A2', 0);
      INSERT INTO orders (order_no, table_id, status) VALUES ('arrived', 5, 'pending')`)
    // This order has a table but no dishes yet. Storing its first ones confirms it and sends them
    // to the kitchen, although nobody pressed the button for placing.
    await takeBack()
    order('面')
    answer = 'store'
    await leaves['another table']()
    await vi.waitFor(() => expect(kitchen).toEqual(['面']))
    expect(db.prepare('SELECT status FROM orders').all()).toEqual([{ status: 'confirmed' }])
  })

  // The order is pending like that of the arrived party above, but it already has a dish that was
  // deliberately held. Adding the tea must not send either of them.
  test('of guests who have not ordered yet stays held when it is left with another dish', async () => {
    db.exec(`INSERT INTO tables (id, number, status) VALUES (5, 'A1', 1), (6, 'A2', 0)`)
    cashier.selectTable(table(5))
    order('面')
    await orders.holdOrder()
    await takeBack()
    order('茶')
    answer = 'store'
    await leaves['another table']()
    expect(db.prepare('SELECT status FROM orders').all()).toEqual([{ status: 'pending' }])
    expect([books(), kitchen]).toEqual([[{ table_id: 5, guest_count: 1, dishes: 2 }], []])
  })

  // Once the kitchen has had a takeaway order it belongs to its own guests, even if it was held
  // again later. Eating in therefore starts another order, and the old one is stored with its two
  // dishes and without a table.
  test.each([
    ['placed', () => orders.chooseMode('dine_in')],
    ['placed and held again', () => orders.chooseMode('dine_in')],
    ['placed and held again', () => orders.chooseTable(table(5))],
  ])('stays a takeaway order that was %s when the next guests eat here', async (state, choose) => {
    db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1')`)
    await placeAndTakeBack()
    if (state !== 'placed') {
      await orders.holdOrder()
      await takeBack()
    }
    order('茶')
    answer = 'store'
    await choose()
    expect(cashier.cart).toMatchObject({ resumedOrderNo: null, orderMode: 'dine_in' })
    expect([questions, books()]).toEqual([1, [{ table_id: null, guest_count: 1, dishes: 2 }]])
  })

  // Nothing of this order has gone to the kitchen, so the same order moves along without a
  // question, first to table 5 and then to 6, and is stored once.
  test('may be given a table while it is a held takeaway order', async () => {
    db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1'), (6, 'A2')`)
    order('茶')
    await orders.holdOrder()
    await takeBack()
    await orders.chooseMode('dine_in')
    for (const id of [5, 6]) await orders.chooseTable(table(id))
    await orders.placeOrder()
    expect([questions, books()]).toEqual([0, [{ table_id: 6, guest_count: 1, dishes: 1 }]])
  })
})

describe('a held dish that was merged into an order that was placed', () => {
  const table = (id: number) =>
    db.prepare('SELECT * FROM tables WHERE id = ?').get<Table & CartTable>(id)!
  // Index 1 is the fish that came with the merge. Going to 3 and back to 2 raises it by one, and
  // holding the order must keep it from the kitchen.
  const changeQuantity = async () => {
    await takeBack()
    cashier.setLineQuantity(1, 3)
    cashier.setLineQuantity(1, 2)
    await orders.holdOrder()
  }

  // Tea is placed at A1 and fish merely held at A2; the merge then puts both on the order of A1.
  // Prints are released from the start, so tickets finish at once. `splice(0)` empties the record
  // as it is checked, leaving the tests to see just what follows. With the permissions gone,
  // anything treated as a return would be refused.
  beforeEach(async () => {
    letPrint()
    db.exec(`INSERT INTO tables (id, number, status) VALUES (5, 'A1', 0), (6, 'A2', 1)`)
    cashier.selectTable(table(5))
    order('茶')
    await orders.placeOrder()
    await vi.waitFor(() => expect(kitchen.splice(0)).toEqual(['茶']))
    cashier.selectTable(table(6))
    order('鱼')
    await orders.holdOrder()
    useUserStore().userInfo!.permissions = []
    await submitMergeTables(table(5), [table(6)])
  })

  // The last column is what the kitchen gets before the order is placed. Soup added to an order
  // that was already placed goes out on holding, while the merged fish goes on waiting.
  test.each<[string, () => unknown, string[]]>([
    ['as it is', () => {}, []],
    ['after a change of its quantity', changeQuantity, []],
    [
      'after others were added to the held order',
      async () => {
        await takeBack()
        order('汤')
        await orders.holdOrder()
      },
      ['汤'],
    ],
  ])('is cooked once it is ordered, %s', async (_, change, cooked) => {
    await change()
    await takeBack()
    await ticketUnderWay(stored()[0].order_no)
    expect(kitchen.splice(0)).toEqual(cooked)
    expect(orders.canPlaceOrder.value).toBe(true)
    await orders.placeOrder()
    await vi.waitFor(() => expect(kitchen).toEqual(['鱼']))
    await takeBack()
    expect(orders.canPlaceOrder.value).toBe(false)
  })

  test('is ordered with what is added at the table', async () => {
    const soup = dishLine({ id: 0, name: '汤', price: 9 })
    await submitAddDishes({}, stored()[0].order_no, [soup], [])
    // The comma shows that both dishes share a single ticket. The waiting fish goes along, so the
    // till has nothing left to place.
    await vi.waitFor(() => expect(kitchen).toEqual(['鱼,汤']))
    await takeBack()
    expect(orders.canPlaceOrder.value).toBe(false)
  })

  test('may be taken off by whoever holds orders, and is no return', async () => {
    await takeBack()
    // The user has no permission for returns here. It works because the kitchen never had the
    // fish, although the order it lies in was placed.
    await cashier.removeCartLine(1)
    await orders.placeOrder()
    expect(db.prepare('SELECT dish_name FROM order_items').all()).toEqual([{ dish_name: '茶' }])
    expect([returns(), kitchen]).toEqual([[], []])
  })
})

test('a free order that was placed comes back as one, and costs again what it did', async () => {
  db.exec(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to)
           VALUES ('茶位', 'fixed', 2, 'all')`)
  order('鱼')
  cashier.cart.isFreeOrder = true
  await orders.placeOrder()
  await takeBack()
  await cashier.settled()
  expect([cashier.cart.isFreeOrder, cashier.price.value.finalAmount]).toEqual([true, 0])
  useUserStore().userInfo!.role = '老板'
  await cashier.toggleFreeOrder()
  // Without the free mark the order costs 10 for the fish plus the fixed fee of 2.
  expect(cashier.price.value.finalAmount).toBe(12)
})

test('an order is taken back to the fen at the price at which it was placed', async () => {
  cashier.addTempDish({ name: '清蒸鲈鱼', price: 68.5, quantity: 1, remark: '' })
  cashier.cart.discountRate = 8.5
  await orders.placeOrder()
  await takeBack()
  await cashier.settled()
  // A rate of 8.5 means 85%: 68.5 × 0.85 = 58.225, which is rounded to 58.23. Taking the order
  // back must give the same amount and not round a second time.
  expect(db.prepare('SELECT final_amount FROM orders').all()).toEqual([{ final_amount: 58.23 }])
  expect(cashier.price.value.finalAmount).toBe(58.23)
})

test('dishes that join a free order are paid for, and the others stay free without them', async () => {
  db.exec(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to)
           VALUES ('茶位', 'fixed', 2, 'all')`)
  order('鱼', 2)
  cashier.cart.isFreeOrder = true
  await orders.placeOrder()
  await takeBack()
  const due = async () => {
    await cashier.settled()
    return [cashier.cart.isFreeOrder, cashier.price.value.finalAmount]
  }
  cashier.increaseLineQuantity(0)
  // The two placed fish stay free and so does the fixed fee of 2, so the third fish alone is
  // charged. With 50 of the next dish it is 10 + 500 = 510.
  expect(await due()).toEqual([false, 10])
  order('龙虾', 50)
  expect(await due()).toEqual([false, 510])
  await cashier.removeCartLine(1)
  await cashier.removeCartLine(1)
  expect(await due()).toEqual([true, 0])
  order('龙虾', 50)
  await orders.placeOrder()
  expect(db.prepare('SELECT pay_method, final_amount FROM orders').all()).toEqual([
    { pay_method: null, final_amount: 500 },
  ])
  await takeBack()
  // Now the order is stored as one that is paid for. Taking off a free fish lowers nothing, and
  // removing the paid dish brings the amount to 0 without making it a free order again.
  await cashier.decreaseLineQuantity(0)
  expect(await due()).toEqual([false, 500])
  await cashier.removeCartLine(1)
  expect(await due()).toEqual([false, 0])
})

test('a table stays chosen for its party until it has paid, whoever sits there then', async () => {
  db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1')`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  order('茶')
  await orders.placeOrder()
  const reload = async () => {
    await cashier.restoreCashierCache()
    return cashier.cart.currentTable?.number
  }
  // Gives the cart a turn of the event loop to save itself, since the reload reads that saved
  // state.
  await new Promise((saved) => setTimeout(saved))
  expect(await reload()).toBe('A1')
  db.exec(`UPDATE orders SET status = 'completed';
           INSERT INTO orders (order_no, table_id, status) VALUES ('next', 5, 'pending')`)
  // Another order is open at the same table by now. The table must not be restored on that
  // account, because the party the cart belonged to has paid.
  expect(await reload()).toBeUndefined()
})

test('an order that only lies in the cart is shown as the map has left it', async () => {
  db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1')`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  order('茶')
  await orders.placeOrder()
  await takeBack()
  const reload = async () => {
    await new Promise((saved) => setTimeout(saved))
    await cashier.restoreCashierCache()
    // The order is read from the database after the cache is restored, so its quantities need one
    // more turn to arrive.
    await new Promise((read) => setTimeout(read))
    return cashier.cart.cartItems.map(({ quantity }) => quantity)
  }
  db.exec(`UPDATE order_items SET quantity = 3; UPDATE orders SET updated_at = '2026-01-01'`)
  expect(await reload()).toEqual([3])
  await cashier.decreaseLineQuantity(0)
  order('汤', 2)
  db.exec(`UPDATE orders SET updated_at = '2026-01-02'`)
  // The cart had gone down to 2 fish and gained 2 soups, but the newer stored order wins and shows
  // 3 again. The soups were perhaps not saved, so they are named to the staff for checking.
  expect(await reload()).toEqual([3])
  expect(leftToStaff.map(({ message }) => message)).toEqual([
    '桌台 A1：订单已在别处更改，收银台现在显示最新的订单。可能未保存的菜品请核对后补点：汤 x2',
  ])
  db.exec(`UPDATE orders SET status = 'completed'`)
  expect(await reload()).toEqual([])
  expect(told.at(-1)).toMatch(/已结账）已保存，不再恢复$/)
  expect(cashier.cart.orderMode).toBe('dine_in')
})

test.each([
  ['with a dish more', () => order('汤', 2), '可能未保存的菜品请核对后补点：汤 x2'],
  ['emptied', () => cashier.removeCartLine(0), '可能未保存的改动请核对后重做'],
])('an order that was paid at its table leaves the cart, also %s', async (_, change, unsaved) => {
  db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1')`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  await placeAndTakeBack()
  await change()
  await new Promise((saved) => setTimeout(saved))
  db.exec(`UPDATE order_items SET serving_status = 1; UPDATE orders SET status = 'completed'`)
  await cashier.restoreCashierCache()
  expect(leftToStaff[0].message).toMatch(/^桌台 A1：订单 .*已结账/)
  expect(leftToStaff[0].message).toContain(unsaved)
  // The paid order must not block the till: the next dish can be held at once as a new order.
  order('茶')
  await orders.holdOrder()
  expect(told.at(-1)).toBe('挂单成功')
})

test('a dish typed for a party that has paid does not wait at its table for the next one', async () => {
  db.exec(`INSERT INTO tables (id, number) VALUES (5, 'A1')`)
  cashier.selectTable(db.prepare('SELECT * FROM tables WHERE id = 5').get<CartTable>()!)
  order('茶')
  await orders.placeOrder()
  order('汤')
  await new Promise((saved) => setTimeout(saved))
  db.exec(`UPDATE orders SET status = 'completed'`)
  await cashier.restoreCashierCache()
  // The soup remains in the cart, but its table is let go, so placing it asks for a table instead
  // of charging it to whoever sits there next.
  await vi.waitFor(() => expect(cashier.cart.currentTable).toBeNull())
  expect(cashier.cart.cartItems).toHaveLength(1)
  await orders.placeOrder()
  expect(told.at(-1)).toBe('请先选择桌台')
})
