/*
 * Runs the cart rules on plain CartState objects: a test builds a cart, calls an operation that
 * changes it in place, and checks both the changed lines and the returned text, where null means
 * that nothing was refused. Lines come from dishLine with a few fields overridden, so a case names
 * just what matters to it, and rights are passed in as small objects. Later groups cover the undo
 * history, the saved text of a cart and full gifts, which alone need a database.
 */
import { describe, expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import type { Dish } from '@/ui/lib/menu/dishes'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { pricedCartKey } from '@/ui/lib/pricing/priceCart'
import { beginNextOrder, emptyCart, endWithLastDish, type CartState } from './cart'
import { keepServed, newHistory, recordLines, redoLines, undoLines } from './cartHistory'
import {
  addDish,
  addTempDish,
  applyMember,
  clearMember,
  dishLine,
  linesRemovedWith,
  removeLines,
  selectTable,
  setQuantity,
  switchOrderMode,
} from './cartOperations'
import { comboLines, refuseCombo, type ComboItem } from './comboLines'
import { applyFullGiftLine } from './fullGift'
import { packCart, unpackCart } from './savedCart'

/**
 * The id is 2^53 + 1, which a JavaScript number can't hold: it would round to 9007199254740992,
 * the neighbouring id used below. Ids therefore have to be compared without turning them into
 * numbers.
 */
const dish: Dish = { id: '9007199254740993', name: '酸菜鱼', price: 68, status: 1 }
/**
 * Without overrides this is an unstored line of one portion at rate 10, which means no discount.
 */
const line = (values: Partial<CartLine> = {}) => dishLine(dish, values)
const cartWith = (values: Partial<CartState>): CartState => ({ ...emptyCart(), ...values })
const manager = { takeOff: () => true, give: true }
const clerk = { takeOff: () => false, give: false }

describe('adding a dish', () => {
  const spicy = { selections: { 3: [31] }, finalPrice: 72, specText: '辣度: 特辣' }

  test('joins its own line, by dish and specification', () => {
    const cart = emptyCart()
    for (const spec of [null, spicy, null, spicy]) addDish(cart, dish, spec)
    expect(cart.cartItems).toMatchObject([
      { price: 68, quantity: 2, spec_text: null },
      { price: 72, quantity: 2, spec_selections: '{"3":[31]}' },
    ])
  })

  // Each row changes something that findLineToJoin checks, so the added dish must open a second
  // line of 1 instead of raising the first to 2.
  test.each<[string, Partial<CartLine>]>([
    ['that the kitchen already has', { order_item_id: 5 }],
    ['that is a gift, or it would be free as well', { is_gift: 1 }],
    ['that belongs to a combo', { combo_id: 2, combo_group_id: 'combo_1' }],
    ['with a discount of its own', { discount_rate: 5 }],
    ['that was weighed', { is_weight: 1 }],
    ['at the price before it was changed', { price: 60 }],
    ['with a remark, which is meant for its own guest', { remark: '花生过敏' }],
    ['of the neighbouring id', { id: '9007199254740992' }],
  ])('does not join a line %s', (_, values) => {
    const cart = cartWith({ cartItems: [line(values)] })
    addDish(cart, dish, null)
    expect(cart.cartItems.map(({ quantity }) => quantity)).toEqual([1, 1])
  })

  // Both lines have id 0 and equal values, so only the lack of any search in addTempDish keeps
  // them apart.
  test('a temporary dish never joins another', () => {
    const cart = emptyCart()
    const rice = { name: '加饭', price: 2, quantity: 3, remark: '' }
    addTempDish(cart, rice)
    addTempDish(cart, rice)
    expect(cart.cartItems).toHaveLength(2)
    expect(cart.cartItems[0]).toMatchObject({ id: 0, is_temp: true, quantity: 3 })
  })
})

describe('combos', () => {
  const item = (values: Partial<ComboItem> = {}): ComboItem => ({
    dish_id: 1,
    quantity: 1,
    spec_selections: null,
    name: '汉堡',
    image: null,
    category_id: 5,
    status: 1,
    stock: 1,
    stock_enabled: 1,
    ...values,
  })
  const combo = (price: number) => ({ id: 4, name: '双人餐', price, status: 1 })

  // The last unit takes what rounding down leaves over: 10000 fen over three units give 3333, 3333
  // and 3334. A price of 1 fen over two units gives 0 and 1. The row with 8.7 needs toFen to
  // round, since 8.7 * 100 is slightly below 870 in floating point.
  test.each([
    [100, [1, 2], [33.33, 33.33, 33.34]],
    [10, [4], [2.5, 2.5, 2.5, 2.5]],
    [8.7, [1, 1], [4.35, 4.35]],
    [0.01, [2], [0, 0.01]],
  ])('%d yuan are shared in whole fen', (price, quantities, shares) => {
    const items = quantities.map((quantity) => item({ quantity }))
    expect(comboLines(combo(price), items, 'combo_1').map((l) => l.price)).toEqual(shares)
  })

  test('the chosen items are shown with their groups', () => {
    const chosen = JSON.stringify([
      { group_name: '温度', item_name: '去冰' },
      { group_name: '糖度', item_name: '半糖' },
    ])
    const [first] = comboLines(combo(10), [item({ spec_selections: chosen })], 'combo_1')
    expect(first.spec_text).toBe('温度: 去冰; 糖度: 半糖')
  })

  const forbid = {
    enabled: true,
    stock_shortage_action: 'forbid' as const,
    stock_warning_threshold: 10,
  }
  // Dishes off sale are reported before stock is looked at. The last two rows have the same
  // shortage, 1 left and 2 needed, and differ only in whether the dish keeps stock.
  test.each<[string, ComboItem[], string | null]>([
    ['nothing in it', [], '该套餐暂无菜品'],
    [
      'dishes that are sold out or gone',
      [item({ status: 0 }), item({ dish_id: 8, name: null, status: null })],
      '套餐内含已删除或已下架菜品（汉堡、一道已删除的菜品），无法加点，请先在套餐管理中调整',
    ],
    ['short of stock', [item({ quantity: 2 })], '套餐内菜品库存不足：汉堡（余 1，需 2）'],
    ['stock not kept', [item({ quantity: 2, stock_enabled: 0 })], null],
  ])('%s', (_, items, refusal) => {
    expect(refuseCombo(items, forbid)).toBe(refusal)
  })

  test('a combo keeps its quantities and leaves the cart whole', () => {
    const cart = cartWith({
      cartItems: [...comboLines(combo(10), [item({ quantity: 3 })], 'combo_1'), line()],
    })
    // A quantity of 0 is ignored with null on an ordinary line, but the combo check comes first,
    // so here it is refused like any other number.
    for (const quantity of [0, 2]) {
      expect(setQuantity(cart, cart.cartItems[0], quantity, manager)).toMatch(
        /^套餐菜品不可单独修改数量/,
      )
    }
    // Naming the second unit is enough: all three share a combo_group_id and go together.
    removeLines(cart, linesRemovedWith(cart, cart.cartItems[1]))
    expect(cart.cartItems).toEqual([line()])
  })
})

test('less of a served dish needs the right to remove it', () => {
  const served = line({ order_item_id: 5, quantity: 2, serving_status: 1 })
  const cart = cartWith({ cartItems: [served] })
  expect(setQuantity(cart, served, 1, clerk)).toBe('删除已上菜的菜品需要店长及以上权限')
  // The sum is 0.30000000000000004 in floating point, so the stored 0.3 shows that setQuantity
  // rounds.
  expect(setQuantity(cart, served, 0.1 + 0.2, manager)).toBeNull()
  expect(served.quantity).toBe(0.3)
})

// What counts as returned is measured against the stored part of a line, the smaller of quantity
// and ordered_quantity. With 0.5 ordered and 0.8 in the cart, going down to 0.6 still leaves the
// ordered 0.5 and needs no right. A line without ordered_quantity counts in full, so going from 2
// to 1 returns one.
test.each<[string, boolean, Partial<CartLine>, number, string | null]>([
  ['less of a placed dish', true, { quantity: 2 }, 1, '您没有未上菜退菜权限'],
  ['a smaller weight', true, { is_weight: 1, quantity: 0.5 }, 0.4, '您没有未上菜退菜权限'],
  ['a placed gift', true, { is_gift: 1, quantity: 2 }, 1, '您没有未上菜退菜权限'],
  ['what was added since', true, { is_weight: 1, ordered_quantity: 0.5, quantity: 0.8 }, 0.6, null],
  ['a new dish', true, { order_item_id: undefined, quantity: 2 }, 1, null],
  ['a dish that was only held', false, { quantity: 2 }, 1, null],
])('the right to return: %s', (_, resumedIsPlaced, values, quantity, refusal) => {
  // The values are spread after order_item_id, so that the row for a new dish can clear it with
  // undefined.
  const cart = cartWith({ resumedIsPlaced, cartItems: [line({ order_item_id: 5, ...values })] })
  expect(setQuantity(cart, cart.cartItems[0], quantity, clerk)).toBe(refusal)
  expect(cart.cartItems[0].quantity).toBe(refusal ? values.quantity : quantity)
})

// The right to give is asked for only when the number rises: 20 against 2 is refused, 1 passes,
// and the manager may then go from 1 to 3.
test('more of a gift needs the right to give, less does not', () => {
  const gift = line({ quantity: 2, is_gift: 1, full_gift_activity_id: 1 })
  const cart = cartWith({ cartItems: [gift] })
  expect(setQuantity(cart, gift, 20, clerk)).toBe('您没有赠菜权限')
  expect([setQuantity(cart, gift, 1, clerk), gift.quantity]).toEqual([null, 1])
  expect([setQuantity(cart, gift, 3, manager), gift.quantity]).toEqual([null, 3])
})

// The line starts at 1 without any kitchen mark, so the state of the order decides. In a placed
// order the 2 extra portions go to a line of their own; in a held one the same line simply becomes
// 3.
test.each([
  ['placed', true, [1, 2]],
  ['only held', false, [3]],
])(
  'more of an unmarked line of an order that was %s gives the lines %3$j',
  (_, resumedIsPlaced, quantities) => {
    const cart = cartWith({ resumedIsPlaced, cartItems: [line({ order_item_id: 5 })] })
    setQuantity(cart, cart.cartItems[0], 3, clerk)
    expect(cart.cartItems.map(({ quantity }) => quantity)).toEqual(quantities)
  },
)

test('a portion taken off a placed line by mistake comes back to it', () => {
  const placed = line({ order_item_id: 5, ordered_quantity: 3, kitchen_printed: 1, quantity: 3 })
  const cart = cartWith({ resumedIsPlaced: true, cartItems: [placed] })
  for (const quantity of [1, 2, 5]) setQuantity(cart, placed, quantity, clerk)
  expect(cart.cartItems.map(({ quantity }) => quantity)).toEqual([3, 2])
})

test('more of a dish that the kitchen has is a new line, a new weight is not', () => {
  const printed = { order_item_id: 5, kitchen_printed: 1, serving_status: 0, discount_rate: 9 }
  const cartItems = [line(printed), line({ ...printed, is_weight: 1 })]
  const cart = cartWith({ resumedIsPlaced: true, cartItems })
  const [noodles, fish] = cart.cartItems
  // The extra portion never stays on the printed line, so noodles.quantity is still 1 at the
  // second tap and both taps ask for 2. The second portion joins the new line that the first one
  // opened, which carries the same rate of 9.
  for (let tap = 0; tap < 2; tap++) setQuantity(cart, noodles, noodles.quantity + 1, clerk)
  setQuantity(cart, fish, 1.2, clerk)
  expect(cart.cartItems).toEqual([
    line(printed),
    line({ ...printed, is_weight: 1, quantity: 1.2 }),
    line({ quantity: 2, discount_rate: 9 }),
  ])
})

describe('members', () => {
  // The discount is a fraction, while the cart's rate is counted in tenths: 0.88 becomes 8.8, 10
  // is the full price and a lower rate is the better one for the guest.
  const gold = { id: 1, name: '王芳', level_name: '金卡', discount: 0.88 }

  // applyMember first clears the member before, which in the last row resets 8.8 to 10. After
  // that, a rate other than 10 counts as set by hand and blocks the level's rate. In a birthday
  // month the lower of the two wins instead: 9 gives way to 8.8, but 7 stays.
  test.each([
    ['a level rate', {}, gold, 8.8, '已选择会员: 王芳（金卡 8.8折）'],
    [
      'a rate set by hand stays',
      { discountRate: 9 },
      gold,
      9,
      '已选择会员: 王芳（等级 8.8 折未覆盖当前手工折扣）',
    ],
    [
      'a birthday outdoes it',
      { discountRate: 9 },
      { ...gold, isBirthdayMonth: true },
      8.8,
      '祝您生日快乐！',
    ],
    [
      'a birthday replaces no better rate of the level',
      {},
      { ...gold, discount: 0.85, isBirthdayMonth: true },
      8.5,
      '祝您生日快乐！',
    ],
    [
      'a birthday replaces no better rate set by hand',
      { discountRate: 7 },
      { ...gold, isBirthdayMonth: true },
      7,
      '祝您生日快乐！',
    ],
    [
      'the rate of the member before goes first',
      { discountRate: 8.8, currentMember: gold, memberDiscountApplied: true },
      { id: 2, name: '李雷', discount: null },
      10,
      '已选择会员: 李雷',
    ],
  ])('%s', (_, state, member, rate, notice) => {
    const cart = cartWith(state)
    expect(applyMember(cart, member)).toBe(notice)
    expect(cart.discountRate).toBe(rate)
  })

  test('the last dish takes along what was given for it, and leaves the member’s own rate', () => {
    const cart = cartWith({ discountRate: 5, wipeZeroAmount: 3, pointsDeductionEnabled: true })
    // The member is set directly because applyMember isn't needed to keep the hand-set 5; once the
    // last dish is gone, the member's 8.8 has to replace it.
    cart.currentMember = gold
    endWithLastDish(cart)
    expect(cart).toEqual({
      ...emptyCart(),
      currentMember: gold,
      discountRate: 8.8,
      memberDiscountApplied: true,
    })
  })

  test('leaving takes the member’s rate and coupon along, not a rate set by hand', () => {
    const coupon = {
      id: 1,
      coupon_id: 1,
      name: '代金券',
      type: 'cash',
      discount_value: 5,
      condition_amount: 0,
      stackable: 0,
    }
    const cart = emptyCart()
    applyMember(cart, gold)
    cart.selectedCoupon = coupon
    clearMember(cart)
    expect(cart).toEqual(emptyCart())
    cart.discountRate = 9
    applyMember(cart, gold)
    clearMember(cart)
    expect(cart.discountRate).toBe(9)
    // This rate set by hand happens to equal the member's. applyMember leaves
    // memberDiscountApplied false, and that flag is what keeps clearMember from resetting the
    // rate; comparing the two rates alone would lose it.
    cart.discountRate = 8.8
    applyMember(cart, gold)
    clearMember(cart)
    expect(cart.discountRate).toBe(8.8)
  })
})

test('table, mode and guests follow each other', () => {
  const cart = cartWith({ guestCount: 6 })
  const table = { id: 1, number: '8', capacity: 4 }
  // With no dishes and no resumed order, the 6 guests belong to nobody, so the count starts again
  // at 1.
  expect(selectTable(cart, table)).toBe('已选择8号台')
  expect(cart).toMatchObject({ guestCount: 1, orderMode: 'dine_in' })
  // A dish in the cart makes it the same party moving tables, so its 6 guests are kept but capped
  // at the 4 seats.
  Object.assign(cart, { guestCount: 6, cartItems: [line()] })
  selectTable(cart, { ...table, id: 2 })
  expect(cart.guestCount).toBe(4)
  // Extra chairs were typed by then.
  cart.guestCount = 6
  selectTable(cart, { ...table, id: 2 })
  expect(cart.guestCount).toBe(6)
  switchOrderMode(cart, 'takeout')
  expect(cart.currentTable).toBeNull()
})

test('the next order keeps table and mode, and proposes the member, while the party stays', () => {
  const currentTable = { id: 1, number: '8' }
  const currentMember = { id: 1, name: '王芳' }
  const orderMode = 'dine_in'
  const cart = cartWith({
    currentTable,
    currentMember,
    orderMode,
    guestCount: 3,
    cartItems: [line()],
    discountRate: 8,
    isFreeOrder: true,
    resumedOrderNo: 'A1',
    resumedOrderStatus: 'confirmed',
  })
  beginNextOrder(cart, { partyStays: true })
  // The member is only proposed as lastMember, not put on the next order, and the finished order's
  // number links the two orders.
  const party = { currentTable, lastMember: currentMember, partyOrderNo: 'A1' }
  expect(cart).toEqual({ ...emptyCart(), ...party, orderMode })
  beginNextOrder(cart, { partyStays: false })
  expect(cart).toEqual({ ...emptyCart(), orderMode })
})

describe('undo', () => {
  const withQuantity = (quantity: number) => [line({ quantity })]

  test('keeps fifty states; an edit after an undo drops what redo had', () => {
    const history = newHistory()
    for (let quantity = 1; quantity <= 60; quantity++) recordLines(history, withQuantity(quantity))
    let steps = 0
    let lines = undoLines(history)
    while (lines) {
      steps++
      // The page records its reaction to every undo, which must not cut the way forward.
      recordLines(history, lines)
      lines = undoLines(history)
    }
    // Of the sixty states, those with quantities 11 to 60 are left, which makes 49 steps back; the
    // first step forward from 11 is 12.
    expect(steps).toBe(49)
    expect(redoLines(history)).toEqual(withQuantity(12))
    recordLines(history, withQuantity(99))
    expect(redoLines(history)).toBeNull()
  })

  test('a served dish stays served', () => {
    const stored = line({ order_item_id: 5, serving_status: 0, kitchen_printed: 1 })
    const history = newHistory([stored])
    recordLines(history, [stored, line()])
    // Both recorded states hold the stored line, so the mark has to reach each of them, or undo or
    // redo would bring back the unserved one.
    keepServed(history, 5)
    expect(undoLines(history)).toEqual([{ ...stored, serving_status: 1 }])
    expect(redoLines(history)).toEqual([{ ...stored, serving_status: 1 }, line()])
  })
})

describe('the saved cart', () => {
  const hour = 3_600_000
  const cart = cartWith({
    cartItems: [line()],
    discountRate: 9,
    pointsDeductionEnabled: true,
    resumedOrderNo: 'A1',
    resumedOrderStatus: 'confirmed',
  })

  test('comes back whole within a day', () => {
    const text = packCart(cart, 0, 0)
    expect(unpackCart(text, 23 * hour)).toEqual(cart)
    expect(unpackCart(text, 25 * hour)).toBeNull()
  })

  // Broken JSON and JSON without the expected fields both give null instead of an error.
  test.each(['', '{', 'null', '{"cartItems":[]}', '{"timestamp":1}'])('%s is none', (text) => {
    expect(unpackCart(text, 2)).toBeNull()
  })
})

describe('a full gift', () => {
  const activity = (id: number, dishId: number) => ({
    id,
    name: `活动${id}`,
    condition_amount: 100,
    gift_type: 'dish',
    gift_value: JSON.stringify({ dish_id: dishId }),
    gift_quantity: 1,
    limit_per_order: 3,
    scope_type: 'all',
    scope_ids: '[]',
    member_only: 0,
  })

  function begin() {
    const db = migratedDatabase()
    db.exec(`INSERT INTO dishes (id, name, price) VALUES (901, '可乐', 6), (902, '酸梅汤', 9)`)
    const paid = dishLine({ id: 1, name: '酸菜鱼', price: 250 })
    const cart = { ...emptyCart(), cartItems: [paid] }
    // Stands in for the matching of activities: it reports the given activity and number, or null
    // for no match, and the cart keeps its changes between calls.
    const follow = (matched: ReturnType<typeof activity> | null, quantity = 1) =>
      applyFullGiftLine(queryRowsOf(db), cart, () => matched && { activity: matched, quantity })
    // The paid dish stays first, so everything after it is a gift.
    const gifts = () => cart.cartItems.slice(1).map(({ name, quantity }) => [name, quantity])
    return { db, cart, follow, gifts }
  }

  test('brings its dish, follows its number, makes way for another, and goes', async () => {
    const { cart, follow, gifts } = begin()
    expect(await follow(activity(1, 901), 2)).toEqual({ given: '满赠活动：赠送 可乐 x2' })
    // The number is the total that is due, not an addition, so 2 followed by 3 leaves one line of
    // 3.
    await follow(activity(1, 901), 3)
    expect(gifts()).toEqual([['可乐', 3]])
    await follow(activity(1, 901), 1)
    expect(gifts()).toEqual([['可乐', 1]])
    await follow(activity(2, 902))
    expect(cart.cartItems[1]).toMatchObject({ name: '酸梅汤', price: 0, is_gift: 1 })
    await follow(null)
    expect(gifts()).toEqual([])
  })

  test('gives up what was only held before what the kitchen has', async () => {
    const { cart, follow, gifts } = begin()
    await follow(activity(1, 901))
    const [paid, gift] = cart.cartItems
    const marks = [{ kitchen_printed: 0 }, { kitchen_printed: 1 }, { is_held: 1 }]
    // The three lines hold 6 and only 3 are due. The held line goes completely, the unprinted one
    // gives up one more, and the printed one keeps its 2.
    cart.cartItems = [paid, ...marks.map((row) => ({ ...gift, ...row, quantity: 2 }))]
    await follow(activity(1, 901), 3)
    expect(gifts()).toEqual([
      ['可乐', 1],
      ['可乐', 2],
    ])
  })

  test('is left alone once it was served or taken off, and in an order from outside', async () => {
    const { cart, follow, gifts } = begin()
    await follow(activity(1, 901))
    cart.cartItems.pop()
    // The same activity doesn't bring back a gift that was taken off, even with a higher number,
    // while another activity below still brings its own.
    await follow(activity(1, 901), 2)
    expect(gifts()).toEqual([])

    await follow(activity(2, 902))
    cart.cartItems[1].serving_status = 1
    await follow(activity(2, 902), 2)
    await follow(null)
    expect(gifts()).toEqual([['酸梅汤', 1]])

    // With the served mark gone, only the kept amounts can protect the gift; their key is taken
    // from the cart as it stands now.
    cart.cartItems[1].serving_status = 0
    const sold = { originalAmount: 250, discountAmount: 0, serviceFee: 0, finalAmount: 250 }
    cart.keptAmounts = { ...sold, pricedCart: pricedCartKey(cart) }
    await follow(null)
    expect(gifts()).toEqual([['酸梅汤', 1]])
  })

  test('gives no more than there is', async () => {
    const { db, follow, gifts } = begin()
    db.exec(`
      UPDATE dishes SET status = 0 WHERE id = 901;
      UPDATE dishes SET stock_enabled = 1, stock = 2 WHERE id = 902;
      INSERT OR REPLACE INTO settings (key, value) VALUES ('stock_shortage_action', 'forbid')`)
    expect(await follow(activity(1, 901))).toEqual({
      missing: '满赠活动「活动1」的可乐已沽清或库存不足，本单不赠送',
    })
    // Three are due but only two are in stock, so the gift is cut to 2 rather than dropped.
    await follow(activity(2, 902), 3)
    expect(gifts()).toEqual([['酸梅汤', 2]])
  })
})
