/*
 * Drives the cashier's cart through `useCart` without a component, on a database that is set up
 * anew before each test. A test calls the cart's methods, lets watchers and queries finish with
 * `settle` or the cart's own `settled`, and then looks at the lines, the price and the messages.
 * Calling `openPage` again stands for leaving the page and coming back: the old watchers stop and
 * the cart is restored from what they had saved. The messages in `told` and the rights in `may`
 * are shared by the tests and reset before each.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { effectScope, type EffectScope } from 'vue'
import { openPageBridge } from '@/testing/pageBridge'
import { hearWarnings } from '@/testing/warnings'
import { dbQuery } from '@/ui/core/database'
import type { ResumedOrder } from '@/ui/lib/cart/cart'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { holdsChanges } from '@/ui/lib/cart/orderFace'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import type { OpenOrder } from '@/ui/lib/orders/openOrder'
import { useCart } from './useCart'
import { useOpenOrders } from './useOpenOrders'

/**
 * Hoisted because `vi.mock` is moved above the imports, and its factories could not reach an
 * ordinary constant yet.
 */
const told = vi.hoisted(() => [] as string[])
// The four kinds of message land in one list in the order they come, and each question is answered
// with yes at once.
vi.mock('element-plus', () => {
  const tell = (shown: string | { message: string }) =>
    void told.push(typeof shown === 'string' ? shown : shown.message)
  return {
    ElMessage: { success: tell, info: tell, warning: tell, error: tell },
    ElMessageBox: { confirm: async () => 'confirm' },
  }
})
hearWarnings((message) => told.push(message))
/**
 * The mocked permissions read these on each call, so a test can take a right away in the middle of
 * an order.
 */
const may = vi.hoisted(() => ({ giveFree: true, takeOffServed: true }))
vi.mock('@/ui/core/staff/permissions', () => ({
  canFreeOrder: () => may.giveFree,
  canTakeOffDish: (served: boolean) => !served || may.takeOffServed,
  hasPermission: () => true,
}))

let db: ReturnType<typeof openPageBridge>
let page: EffectScope | undefined
const fish = { id: 901, name: '酸菜鱼', price: 68, status: 1 }

/** Lets the watchers run and the database answer. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 5))

/**
 * The scope of the page before is stopped first, or its watchers would go on reacting beside the
 * new ones. `useCart` needs a scope because no component owns its watchers here.
 */
async function openPage() {
  page?.stop()
  page = effectScope()
  const cashier = page.run(() => useCart())!
  cashier.restoreCashierCache()
  await settle()
  return cashier
}

/**
 * An order without table, member or discount; tests name just the fields they are about.
 */
const takenBack = (values: Partial<ResumedOrder>): ResumedOrder => ({
  orderNo: 'A1',
  orderId: 1,
  updatedAt: null,
  orderStatus: 'confirmed',
  table: null,
  member: null,
  guestCount: 1,
  discountRate: 10,
  wipeZero: 0,
  items: [],
  ...values,
})

/** A page that is opened again lets go of an order that is stored no more. */
const storeTakenBack = () =>
  db.exec("INSERT INTO orders (order_no, status, updated_at) VALUES ('A1', 'confirmed', NULL)")

// The amounts below rest on this: a fish costs 68, the fee is 10 percent, a cola is given from 100
// on, and the coupon takes 5 off from 100 on.
beforeEach(() => {
  db = openPageBridge()
  db.exec(`
    INSERT INTO dishes (id, name, price) VALUES (901, '酸菜鱼', 68), (902, '可乐', 6);
    INSERT INTO additional_fee_configs (name, fee_type, amount, enabled, apply_to)
    VALUES ('服务费', 'percentage', 10, 1, 'all');
    DELETE FROM full_gift_activities;
    INSERT INTO full_gift_activities (id, name, condition_amount, gift_type, gift_value)
    VALUES (1, '满百赠', 100, 'dish', '{"dish_id":902}');
    INSERT INTO members (id, phone, name) VALUES (901, '13800000000', '王芳');
    INSERT INTO coupons (id, name, type, discount_value, condition_amount)
    VALUES (901, '满百减五', 'cash', 5, 100);
    INSERT INTO member_coupons (member_id, coupon_id) VALUES (901, 901)`)
  // Emptied in place, since the mocks hold on to this very array.
  told.length = 0
  Object.assign(may, { giveFree: true, takeOffServed: true })
})

// Two fish are 136, the fee on them is 13.6, and the coupon takes off 5: 144.6.
test('fees, gift and coupon follow the dishes', async () => {
  const { cart, price, memberCoupons, ...cashier } = await openPage()
  cashier.applyMember({ id: 901, name: '王芳' })
  cashier.addDishToCart({ dish: fish })
  cashier.addDishToCart({ dish: fish })
  await settle()
  expect(cart.cartItems.map(({ name, quantity }) => [name, quantity])).toEqual([
    ['酸菜鱼', 2],
    ['可乐', 1],
  ])
  cart.selectedCoupon = memberCoupons.value[0]
  await settle()
  expect(price.value.finalAmount).toBe(144.6)

  // At 68 the bill is below both thresholds, so gift and coupon leave together, and 68 with its
  // fee is 74.8.
  cashier.setLineQuantity(0, 1)
  await settle()
  expect(cart.cartItems).toHaveLength(1)
  expect(cart.selectedCoupon).toBeNull()
  expect(told.at(-1)).toContain('满百减五')
  expect(price.value.finalAmount).toBe(74.8)
})

// The coupon has no threshold here, so it is not the amount of the bill that rules it out.
test('no coupon is used up for nothing', async () => {
  db.exec(`DELETE FROM full_reduce_activities;
    INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount) VALUES ('满百减二十', 100, 20);
    UPDATE coupons SET condition_amount = 0`)
  const { cart, memberCoupons, ...cashier } = await openPage()
  cashier.applyMember({ id: 901, name: '王芳' })
  cashier.addDishToCart({ dish: fish })
  await settle()
  cart.selectedCoupon = memberCoupons.value[0]
  await cashier.settled()
  expect(cart.selectedCoupon).not.toBeNull()
  // The second fish brings the bill to 136 and with it the reduction of 20, beside which the
  // coupon saves nothing more.
  cashier.addDishToCart({ dish: fish })
  await cashier.settled()
  expect(cart.selectedCoupon).toBeNull()
  expect(told).toContain('用券不再减免，已取消优惠券「满百减五」')
})

// The order discount makes 68 into 51, the coupon alone only into 63, so choosing it changes
// nothing. With a time discount of 0.8 the coupon comes on top of 54.4, and 49.4 beats 51.
test.each([
  ['alone', 1, [51, 51], ['与整单折扣互斥且优惠更低，选中不生效']],
  ['but not beside a promotion', 0.8, [51, 49.4], []],
])('a coupon that the order discount beats %s', async (_, rate, amounts, reasons) => {
  db.exec(`UPDATE coupons SET condition_amount = 0;
    DELETE FROM additional_fee_configs;
    INSERT INTO time_discounts (name, discount_rate) VALUES ('限时', ${rate})`)
  const { cart, price, memberCoupons, couponBlockReasons, ...cashier } = await openPage()
  cashier.applyMember({ id: 901, name: '王芳' })
  cashier.addDishToCart({ dish: fish })
  cart.discountRate = 7.5
  await settle()
  expect(Object.values(couponBlockReasons.value)).toEqual(reasons)
  const without = price.value.finalAmount
  cart.selectedCoupon = memberCoupons.value[0]
  expect([without, price.value.finalAmount]).toEqual(amounts)
})

// The price follows a change without waiting: 5 x 68 and a tenth on top are 374. The gift needs
// the watchers, so it is looked for only after `settled`.
test('the price is right at once, and a settled cart has its gift', async () => {
  const { cart, price, ...cashier } = await openPage()
  cashier.addDishToCart({ dish: fish })
  cashier.setLineQuantity(0, 5)
  expect(price.value.finalAmount).toBe(374)
  await cashier.settled()
  expect(cart.cartItems.map(({ name }) => name)).toEqual(['酸菜鱼', '可乐'])
})

// Both tables are out of reach, but only the missing fees are told to the cashier; the lost
// discount is merely logged.
test('selling goes on without a promotion that can not be read, but not without the fees', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  db.exec('DROP TABLE time_discounts; ALTER TABLE additional_fee_configs RENAME TO away')
  const { price, ...cashier } = await openPage()
  const logged = log.mock.calls.map(([failure]) => failure)
  // Sorted, because the two reads may fail in either order.
  expect(logged.toSorted()).toEqual(['加载附加费失败：', '加载限时折扣失败:'])
  expect(told).toEqual([expect.stringContaining('加载附加费失败')])
  cashier.addTempDish({ name: '全羊', price: 100, quantity: 1, remark: '' })
  // `settled` rejects as long as the fees can not be read, so nobody checks out at a price without
  // them.
  await expect(cashier.settled()).rejects.toThrow('additional_fee_configs')

  db.exec('ALTER TABLE away RENAME TO additional_fee_configs')
  // Asking again reads the fees anew, with no need to reopen the page: 100 and a tenth are 110.
  await cashier.settled()
  expect(price.value).toMatchObject({ finalAmount: 110, matchedFullGift: { id: 1 } })
  log.mockRestore()
})

// Loading an order and emptying the cart both clear the history. Otherwise a step back could put
// dishes of one order into another.
test('undo and redo walk one order, and nothing of a stored one comes back in the next', async () => {
  const { cart, canUndo, ...cashier } = await openPage()
  cashier.addDishToCart({ dish: fish })
  await settle()
  const stored = dishLine(fish, { order_item_id: 5, serving_status: 1, kitchen_printed: 1 })
  cashier.applyResumedOrder(takenBack({ items: [stored] }))
  await settle()
  expect(canUndo.value).toBe(false)

  cashier.addTempDish({ name: '加饭', price: 2, quantity: 1, remark: '' })
  await settle()
  cashier.undo()
  await settle()
  // Undo takes off just the added dish; the stored line keeps its id and its serving state.
  expect(cart.cartItems).toEqual([stored])
  cashier.redo()
  await settle()
  expect(cart.cartItems).toHaveLength(2)

  cashier.resetCart({ partyStays: true })
  await settle()
  expect(canUndo.value).toBe(false)
  cashier.undo()
  expect(cart.cartItems).toEqual([])
})

// Removing a served dish needs a right of its own, and undo, redo and a reopened page must not get
// round it.
describe('a dish that is served while its order lies in the cart', () => {
  const refusal = '删除已上菜的菜品需要店长及以上权限'

  async function takeBack() {
    db.exec(`INSERT INTO orders (id, order_no, status) VALUES (1, 'A1', 'confirmed');
      INSERT INTO order_items (id, order_id, order_no, dish_id, dish_name, price, quantity)
        VALUES (5, 1, 'A1', 901, '酸菜鱼', 68, 1)`)
    const cashier = await openPage()
    cashier.applyResumedOrder((await readResumedOrder(dbQuery, 1))!)
    await settle()
    // Taken away only now, so that loading the order is not affected.
    may.takeOffServed = false
    return cashier
  }

  // The dish is removed while unserved, brought back by undo and then served, so redo would now
  // remove a served dish.
  test('is not taken off by redo', async () => {
    const { cart, canRedo, ...cashier } = await takeBack()
    await cashier.removeCartLine(0)
    await settle()
    cashier.undo()
    await cashier.markLineServed(0)
    await settle()
    cashier.redo()
    expect(told.at(-1)).toBe(refusal)
    // The refused step stays in the history, and works once somebody with the right is there.
    expect([cart.cartItems.length, canRedo.value]).toEqual([1, true])
    may.takeOffServed = true
    cashier.redo()
    expect(cart.cartItems).toEqual([])
  })

  // The dish is served in the database while the page is closed, so the saved cart alone would
  // still call it unserved.
  test('counts as served when the page is opened again', async () => {
    await takeBack()
    db.exec('UPDATE order_items SET serving_status = 1')
    const { cart, canUndo, removeCartLine } = await openPage()
    await removeCartLine(0)
    expect(told.at(-1)).toBe(refusal)
    expect([cart.cartItems.length, canUndo.value]).toEqual([1, false])
  })
})

// The lists hold the quantities by line: [2, 1] is two fish and the cola they earn.
test('a gift is undone with the dish that has earned or lost it, and by itself when it was taken off', async () => {
  const { cart, ...cashier } = await openPage()
  const after = async (step: () => unknown) => {
    await step()
    await cashier.settled()
    return cart.cartItems.map(({ quantity }) => quantity)
  }
  await after(() => cashier.addDishToCart({ dish: fish }))
  // The gift is added by a watcher after the step, yet a single undo takes back both.
  expect(await after(() => cashier.setLineQuantity(0, 2))).toEqual([2, 1])
  expect(await after(cashier.undo)).toEqual([1])
  expect(await after(cashier.redo)).toEqual([2, 1])
  expect(await after(() => cashier.setLineQuantity(0, 1))).toEqual([1])
  expect(await after(cashier.undo)).toEqual([2, 1])
  // Taking off the gift alone is a step of its own, so undo returns the gift and leaves the fish
  // as they are.
  expect(await after(() => cashier.removeCartLine(1))).toEqual([2])
  expect(await after(cashier.undo)).toEqual([2, 1])
})

// Undoing must not count as refusing the gift: the second fish earns it again. The added fish
// stays on a line apart from the stored one.
test('a gift that was undone in an order taken back comes again with the dish that earns it', async () => {
  const { cart, ...cashier } = await openPage()
  cashier.applyResumedOrder(takenBack({ items: [dishLine(fish, { order_item_id: 5 })] }))
  const addFish = () => cashier.addDishToCart({ dish: fish })
  for (const step of [addFish, cashier.undo, addFish]) {
    step()
    await cashier.settled()
  }
  expect(cart.cartItems.map(({ name }) => name)).toEqual(['酸菜鱼', '酸菜鱼', '可乐'])
})

// The second loading changes nothing in the cart that a watcher could notice by its content, but
// the fees must be there as well.
test('an order taken back twice keeps its fees', async () => {
  const { price, applyResumedOrder } = await openPage()
  for (let time = 0; time < 2; time++) {
    applyResumedOrder(takenBack({ items: [dishLine(fish)] }))
    await settle()
    expect(price.value.finalAmount).toBe(74.8)
  }
})

// The rates are copied before the change, as an order would carry them. The order is also stored,
// or the reopened page would drop it.
test('a changed fee counts from the next order on, and not for one that has its rates', async () => {
  storeTakenBack()
  const { price, rules, ...cashier } = await openPage()
  const frozenFees = rules.value.feeConfigs
  db.exec('UPDATE additional_fee_configs SET amount = 50')
  cashier.addDishToCart({ dish: fish })
  await settle()
  // The first dish of an empty cart takes the new rate: 68 and half of it are 102.
  expect(price.value.finalAmount).toBe(102)
  cashier.applyResumedOrder(takenBack({ items: [dishLine(fish)], frozenFees }))
  await settle()
  expect((await openPage()).price.value.finalAmount).toBe(74.8)
})

// The hour is fixed when a cart begins, not when a dish is added. There are no fees here, so 68 is
// the full price and 34 the halved one.
describe('a happy hour', () => {
  const at = (time: string) => vi.setSystemTime(`2026-03-02T${time}`)
  beforeEach(() => {
    // Only `Date` is faked; with fake timers as well, `settle` would never return.
    vi.useFakeTimers({ toFake: ['Date'] })
    db.exec(`DELETE FROM additional_fee_configs;
      INSERT INTO time_discounts (name, discount_rate, start_time, end_time) VALUES ('欢乐时光', 0.5, '17:00', '17:59')`)
  })
  afterEach(() => void vi.useRealTimers())

  // A cart begun ten seconds before the hour stays at full price for its second fish too, and the
  // next cart gets the half price.
  test('counts for the carts that begin in it, without a new page', async () => {
    at('16:59:50')
    let { price, ...cashier } = await openPage()
    const begin = async () => {
      cashier.resetCart({ partyStays: true })
      await settle()
      cashier.addDishToCart({ dish: fish })
      // The checkout is pressed at once.
      await cashier.settled()
      return price.value.finalAmount
    }
    expect(await begin()).toBe(68)
    at('17:00:10')
    cashier.addDishToCart({ dish: fish })
    await cashier.settled()
    expect(price.value.finalAmount).toBe(136)
    expect(await begin()).toBe(34)
    // The hour is over, but the cart begun in it is restored at its price; only the one after that
    // pays in full.
    at('18:00:00')
    ;({ price, ...cashier } = await openPage())
    expect(price.value.finalAmount).toBe(34)
    expect(await begin()).toBe(68)
  })

  // On the next day the old start no longer holds: the cart gets a new order time, and both fish
  // cost the full 68.
  test('ends for dishes that were left on the till overnight', async () => {
    at('17:30:00')
    const { cart, price, ...cashier } = await openPage()
    cashier.addDishToCart({ dish: fish })
    await cashier.settled()
    expect(price.value.finalAmount).toBe(34)
    vi.setSystemTime('2026-03-03T09:00:00')
    cashier.addDishToCart({ dish: fish })
    await cashier.settled()
    expect([price.value.finalAmount, cart.orderTime]).toEqual([136, '2026-03-03 09:00:00'])
  })

  // Begun at 17:59:50, which still counts since the last minute belongs to the hour. Each round
  // holds the order later and takes it back, and the price must neither be lost nor be halved
  // twice.
  test('counts for its orders however often they are taken back', async () => {
    at('17:59:50')
    const { cart, price, ...cashier } = await openPage()
    cashier.addDishToCart({ dish: fish })
    await settle()
    const { holdOrder } = useOpenOrders({ cart, price, ...cashier }, () => {})
    for (const time of ['18:00:10', '19:00:00', '20:00:00']) {
      at(time)
      await holdOrder()
      await settle()
      const [order] = db.prepare('SELECT id, final_amount FROM orders').all<OpenOrder>()
      expect(order.final_amount).toBe(34)
      cashier.applyResumedOrder((await readResumedOrder(dbQuery, order.id))!)
      await cashier.settled()
      expect(price.value.finalAmount).toBe(34)
    }
  })
})

// The cart holds a copy of the member with nothing on the account, so reopening has to read the
// balance again.
test('a member who recharged while the cart was left comes back with the new balance', async () => {
  const cashier = await openPage()
  cashier.applyMember({ id: 901, name: '王芳', balance: 0, points: 0 })
  await settle()
  db.exec('UPDATE members SET balance = 300, points = 20')
  expect((await openPage()).cart.currentMember).toMatchObject({ balance: 300, points: 20 })
})

// The stored amounts, 68 - 8 + 5 = 65, are taken as they are, without the fee of 10 percent.
test('an order from outside carries no fees on top of its price until it is edited', async () => {
  const { cart, price, ...cashier } = await openPage()
  const storedAmounts = { originalAmount: 68, discountAmount: 8, serviceFee: 5, finalAmount: 65 }
  cashier.applyResumedOrder(takenBack({ items: [dishLine(fish)], storedAmounts }))
  await settle()
  expect([price.value.additionalFees, price.value.finalAmount]).toEqual([[], 65])
  // Any edit ends that: 68 with its fee is 74.8, less the 1 that is wiped off.
  cart.wipeZeroAmount = 1
  await settle()
  expect(price.value.finalAmount).toBe(73.8)
})

// `giveFree` leaves with the right withdrawn, so what follows is done by somebody who may not give
// anything away.
test('a free order ends with its last line, and with the right of whoever comes next', async () => {
  const { cart, ...cashier } = await openPage()
  async function giveFree() {
    may.giveFree = true
    cashier.addDishToCart({ dish: fish })
    await cashier.toggleFreeOrder()
    await settle()
    may.giveFree = false
    expect(cart.isFreeOrder).toBe(true)
  }
  await giveFree()
  await cashier.removeCartLine(0)
  await settle()
  expect(cart.isFreeOrder).toBe(false)

  // Ending a free order takes the same right as starting it.
  await giveFree()
  await cashier.toggleFreeOrder()
  expect([cart.isFreeOrder, told.at(-1)]).toEqual([true, '您没有免单权限'])
  may.giveFree = true
  await cashier.toggleFreeOrder()
  expect([cart.isFreeOrder, cashier.canUndo.value]).toEqual([false, true])

  // Whether a restored order stays free is decided by the right of the person who opens the page.
  await giveFree()
  may.giveFree = true
  expect((await openPage()).cart.isFreeOrder).toBe(true)
  may.giveFree = false
  expect((await openPage()).cart.isFreeOrder).toBe(false)
})

// When a paid dish joins a free order, the order itself is no longer free, but its old lines
// become gifts one by one.
test('a free order keeps its dishes and its full gift free beside one that joins it', async () => {
  const { cart, price, ...cashier } = await openPage()
  const gift = { is_gift: 1, full_gift_activity_id: 1, order_item_id: 2 } as const
  const items = [
    dishLine(fish, { quantity: 2, order_item_id: 1 }),
    dishLine({ id: 902, name: '可乐', price: 0 }, gift),
  ]
  const frozenFees = [
    { fee_config_id: 1, fee_name: '茶位费', fee_type: 'fixed', config_amount: 2 },
    { fee_config_id: 2, fee_name: '服务费', fee_type: 'percentage', config_amount: 10 },
  ]
  cashier.applyResumedOrder(takenBack({ isFreeOrder: true, items, frozenFees }))
  async function state() {
    await settle()
    const gifts = cart.cartItems.map((line) => [!!line.is_gift, line.full_gift_activity_id])
    return [cart.isFreeOrder, price.value.finalAmount, ...gifts]
  }
  const free = [true, 0, [false, null], [true, 1]]
  // The 11 are the new dish at 10 and a tenth of it; the fixed fee of 2 is not charged. The full
  // gift loses its activity id, so it no longer depends on the bill.
  const joined = [false, 11, [true, null], [true, null], [false, null]]
  expect(await state()).toEqual(free)
  cashier.addTempDish({ name: '加工费', price: 10, quantity: 1, remark: '' })
  expect(await state()).toEqual(joined)
  cashier.undo()
  expect(await state()).toEqual(free)
  cashier.redo()
  expect(await state()).toEqual(joined)
  // Removing the joined dish leads back to the free order just as undo does.
  await cashier.removeCartLine(2)
  expect(await state()).toEqual(free)
})

// Switching the whole order to free and back is a decision of its own, which replaces the
// automatic one. Undo by somebody without the right must then bring nothing back for free.
test('what was free comes back with no step once somebody has decided about it', async () => {
  const { cart, price, ...cashier } = await openPage()
  const items = [dishLine(fish, { order_item_id: 1 })]
  cashier.applyResumedOrder(takenBack({ isFreeOrder: true, items }))
  cashier.addTempDish({ name: '加工费', price: 10, quantity: 1, remark: '' })
  await settle()
  await cashier.toggleFreeOrder()
  await cashier.toggleFreeOrder()
  may.giveFree = false
  cashier.undo()
  await settle()
  // Both dishes count at their price, 68 + 10.
  expect([cart.isFreeOrder, price.value.originalAmount]).toEqual([false, 78])
})

// The bill is 136 for both orders, so no amount changes between them that could set off the gift,
// and still the second must get its own.
test('an order that takes the place of another gets the gift that both have earned', async () => {
  const { cart, settled, ...cashier } = await openPage()
  for (const orderNo of ['A1', 'A2']) {
    const items = [dishLine(fish, { quantity: 2, order_item_id: 1 })]
    cashier.applyResumedOrder(takenBack({ orderNo, items }))
    await settled()
    expect(cart.cartItems.map(({ name }) => name)).toEqual(['酸菜鱼', '可乐'])
  }
})

// The ids show that the stored gift line itself survives, instead of being replaced by a new one
// without an id.
test('the gift that an order has stays the same one, or refused, while the page is left', async () => {
  storeTakenBack()
  const { settled, ...cashier } = await openPage()
  const gift = { is_gift: 1, full_gift_activity_id: 1, order_item_id: 2 } as const
  const items = [
    dishLine(fish, { quantity: 2, order_item_id: 1 }),
    dishLine({ id: 902, name: '可乐', price: 0 }, gift),
  ]
  cashier.applyResumedOrder(takenBack({ items }))
  await settled()
  const again = await openPage()
  await again.settled()
  expect(again.cart.cartItems.map(({ order_item_id }) => order_item_id)).toEqual([1, 2])
  // Two fish still earn the gift, but taking it off counts as a refusal that the saved cart
  // remembers.
  await again.removeCartLine(1)
  await settle()
  const last = await openPage()
  await last.settled()
  expect(last.cart.cartItems).toHaveLength(1)
})

// A gift promised in a stored order is not judged again by merely opening the order. The cart
// first earns a gift of its own, so that there is an earlier state that might spill over.
test.each([
  ['the bill has fallen below its threshold', 1, () => {}],
  ['its activity was switched off', 2, () => db.exec('UPDATE full_gift_activities SET status = 0')],
  ['less of it is due', 2, () => {}],
])('an order that is only taken back keeps its gift when %s', async (_, quantity, change) => {
  storeTakenBack()
  const { cart, settled, ...cashier } = await openPage()
  cashier.addDishToCart({ dish: fish })
  cashier.setLineQuantity(0, 2)
  await settled()
  change()
  const gift = { is_gift: 1, full_gift_activity_id: 1, order_item_id: 2, quantity: 3 } as const
  const items = [
    dishLine(fish, { quantity, order_item_id: 1 }),
    dishLine({ id: 902, name: '可乐', price: 0 }, gift),
  ]
  const gifts = () => cart.cartItems.slice(1).map((line) => [line.order_item_id, line.quantity])
  cashier.applyResumedOrder(takenBack({ items }))
  await settled()
  // The quantity stays at 3, and the order does not count as changed.
  expect([gifts(), holdsChanges(cart)]).toEqual([[[2, 3]], false])

  // The stored gift outlasts an added dish and a reopened page too; the line without an id is the
  // new dish.
  cashier.addTempDish({ name: '加饭', price: 2, quantity: 1, remark: '' })
  await settle()
  const later = await openPage()
  await later.settled()
  expect(later.cart.cartItems.map((line) => line.order_item_id)).toEqual([1, 2, undefined])
})

// Three fish are 204 and reach the tier of 200, two are 136 and reach only that of 100. In each
// row the order carries the gift of the other tier.
test.each([
  { name: 'has risen', fish: 3, kept: 1, due: 2 },
  { name: 'has fallen', fish: 2, kept: 2, due: 1 },
])('an order gets no gift beside that of another tier when its bill $name', async (row) => {
  db.exec(`INSERT INTO full_gift_activities (id, name, condition_amount, gift_type, gift_value)
           VALUES (2, '满二百赠', 200, 'dish', '{"dish_id":901}')`)
  const { cart, price, settled, ...cashier } = await openPage()
  const given = async () => {
    await settled()
    return cart.cartItems.flatMap((line) => line.full_gift_activity_id ?? [])
  }
  const takeBack = (serving_status: number) => {
    const gift = { is_gift: 1, full_gift_activity_id: row.kept, order_item_id: 2 } as const
    const items = [
      dishLine(fish, { quantity: row.fish, order_item_id: 1 }),
      dishLine({ id: 902, name: '可乐', price: 0 }, { ...gift, serving_status }),
    ]
    cashier.applyResumedOrder(takenBack({ items }))
  }
  // An unserved gift stays as long as the order is untouched. The first edit swaps it for the one
  // that is due, and undo swaps it back.
  takeBack(0)
  expect(await given()).toEqual([row.kept])
  expect(price.value.matchedFullGift?.id).not.toBe(row.due)
  cashier.addTempDish({ name: '加饭', price: 2, quantity: 1, remark: '' })
  expect(await given()).toEqual([row.due])
  cashier.undo()
  expect(await given()).toEqual([row.kept])
  // A gift that has been served can not be swapped, so it stays and the due one comes beside it.
  takeBack(1)
  expect(await given()).toEqual([row.kept, row.due])
})

// Three lines are the stored fish, the added one and the cola; without the added fish the bill is
// 68 again and the cola goes too.
test('a gift that an order has earned at the till goes with the dish that earned it', async () => {
  const { cart, settled, ...cashier } = await openPage()
  cashier.applyResumedOrder(takenBack({ items: [dishLine(fish, { order_item_id: 1 })] }))
  const after = async (step: () => unknown) => {
    await step()
    await settled()
    return cart.cartItems.length
  }
  expect(await after(() => cashier.addDishToCart({ dish: fish }))).toBe(3)
  expect(await after(() => cashier.removeCartLine(1))).toBe(1)
})

// The order was never stored here, which to the reopened page looks the same as a deletion.
test('an order that was deleted elsewhere leaves the cart', async () => {
  const before = await openPage()
  before.applyResumedOrder(takenBack({ items: [dishLine(fish)] }))
  await settle()
  const { cart } = await openPage()
  expect([cart.cartItems, cart.resumedOrderNo]).toEqual([[], null])
  expect(told.at(-1)).toBe('订单 A1（已删除）不再恢复')
})

// The lines and the discount return, but the history does not.
test('the cart outlives the page', async () => {
  const before = await openPage()
  before.addDishToCart({ dish: fish })
  before.cart.discountRate = 9
  await settle()
  const { cart, price, canUndo } = await openPage()
  expect(cart.cartItems).toEqual([dishLine(fish)])
  // The discount makes 61.2 of the fish, and the fee is still a tenth of the full 68: 61.2 + 6.8.
  expect(price.value.finalAmount).toBe(68)
  expect(canUndo.value).toBe(false)
  expect(told.at(-1)).toBe('已恢复之前的收银数据')

  // Sold, but the window broke off before it had emptied the cart.
  const sale = `INSERT INTO orders (order_no, status, final_amount) VALUES (?, 'completed', 68)`
  // An order stored under the number reserved for this cart shows that the sale went through, so
  // restoring the lines would sell them twice.
  db.prepare(sale).run(cart.newOrderNo)
  const after = await openPage()
  expect(after.cart.cartItems).toEqual([])
  expect(after.canUndo.value).toBe(false)
  expect(told.at(-1)).toBe(`订单 ${cart.newOrderNo}（¥68.00，已结账）已保存，不再恢复`)
})

// What is restored depends on the order in the database: a cart whose order was stored or paid
// meanwhile is dropped, while an order taken back and still open is kept.
test.each([
  { name: 'not stored', status: null, told: /^已恢复之前的收银数据。/, lines: 1 },
  {
    name: 'held',
    status: 'pending',
    told: /^订单 .*（¥68.00，未结账）已保存，不再恢复。/,
    lines: 0,
  },
  {
    name: 'taken back',
    status: 'pending',
    told: /^已恢复之前的收银数据：订单 A1（¥68.00，未结账）。/,
    lines: 1,
  },
  {
    name: 'taken back',
    status: 'completed',
    told: /^订单 A1（¥68.00，已结账）已保存，不再恢复。/,
    lines: 0,
  },
  { name: 'empty', status: '', told: /^断电前/, lines: 0 },
])('after a power cut a cart that was $name ($status) may be old', async (row) => {
  const before = await openPage()
  if (row.name === 'taken back') before.applyResumedOrder(takenBack({ items: [dishLine(fish)] }))
  else if (row.name === 'empty') before.switchOrderMode('dine_in')
  else before.addDishToCart({ dish: fish })
  await settle()
  // A cart taken back is looked up by its order's number, a new one by the number reserved for it.
  const { resumedOrderNo, newOrderNo } = before.cart
  const sale = 'INSERT INTO orders (order_no, status, final_amount) VALUES (?, ?, 68)'
  // With `null` or an empty status no order is stored.
  if (row.status) db.prepare(sale).run(resumedOrderNo ?? newOrderNo, row.status)

  // Makes the next page believe that the machine came up after a power cut, so the warning of lost
  // dishes must follow in each case.
  Object.assign(window.mensaro.process, { startedAt: 1, isAfterCut: true })
  expect((await openPage()).cart.cartItems).toHaveLength(row.lines)
  expect(told.at(-1)).toMatch(row.told)
  expect(told.at(-1)).toContain('断电前一分钟内点的菜可能丢失')
})
