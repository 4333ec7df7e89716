import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { PrintJob } from '@/host/services/printing/printJob'
import { runStatements } from '@/testing/database'
import { openDiningRoom, type DiningRoom } from '@/testing/diningRoom'
import { loseAnswer } from '@/testing/pageBridge'
import { salesOf } from '@/testing/sales'
import { useUserStore } from '@/ui/core/staff/user'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import type { StoredLine } from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { writeOrderFees } from '@/ui/lib/orders/orderRows'
import type { SqlRow } from '@/ui/lib/sql'
import type { LinePart } from '@/ui/lib/tables/tableOrders'
import { deleteOpenOrder } from '@/ui/pages/cashier/deleteOpenOrder'
import { submitOrderDishRefund } from '@/ui/pages/orders/refundActions'
import {
  markServed,
  submitAddDishes,
  submitDishRefund,
  submitMergeTables,
  submitSplitTable,
  submitTransferTable,
} from './orderActions'
import { startTableCheckout } from './tableCheckout'

let room: DiningRoom
beforeEach(() => void (room = openDiningRoom()))

const earlier = '2026-01-01 12:00:00'
type Line = [price: number, quantity: number, row?: SqlRow]

/** Its lines are the dishes 菜1, 菜2…, counted through the whole test. */
function seat(no: string, tableId: number, lines: Line[], row: SqlRow = {}) {
  const sales = salesOf(room.db)
  const gross = lines.reduce((sum, [price, quantity]) => sum + price * quantity, 0)
  sales.order(no, earlier, gross, {
    status: 'confirmed',
    table_id: tableId,
    updated_at: earlier,
    ...row,
  })
  for (const line of lines)
    sales.line(no, room.rows('SELECT 1 FROM order_items').length + 1, ...line)
  room.db.exec(`UPDATE tables SET status = 1 WHERE id = ${tableId}`)
}

const order = (no: string) => room.rows(`SELECT * FROM orders WHERE order_no = '${no}'`)[0]
const newest = () => room.rows('SELECT * FROM orders ORDER BY id DESC')[0]
const line = (id: number) => room.rows<StoredLine>(`SELECT * FROM order_items WHERE id = ${id}`)[0]
const part = (id: number, quantity: number) => ({ line: line(id), quantity })

const fish = { id: 90, name: '鱼', price: 50, status: 1 }
const addFish = (no: string, attempt = {}) => submitAddDishes(attempt, no, [dishLine(fish)], [fish])
const giveBack = (id: number, quantity: number) =>
  submitDishRefund({ ...part(id, quantity), reason: '上错菜', remark: '太咸' })
/** As the orders page does it. */
async function refundDishes(no: string, ...parts: LinePart[]) {
  const lines = room.rows<StoredLine>(`SELECT * FROM order_items WHERE order_no = '${no}'`)
  const dishRefund = { order: order(no) as unknown as StoredOrder, lines, parts }
  await submitOrderDishRefund(dishRefund, () => {})
}
const transfer = (from: number, to: number) =>
  submitTransferTable(room.table(from), room.table(to), '')
const merge = (into: number, ...from: number[]) =>
  submitMergeTables(room.table(into), from.map(room.table))
const split = (from: number, to: number, ...moves: [id: number, quantity: number][]) =>
  submitSplitTable(
    room.table(from),
    room.table(to),
    moves.map((move) => part(...move)),
  )

/** ¥2 for each guest, and 10 % of the dishes. */
const chargeFees = () =>
  room.db.exec(`UPDATE additional_fee_configs SET enabled = 1 WHERE id IN (1, 3);
                UPDATE additional_fee_configs SET fee_type = 'per_guest' WHERE id = 1`)
const reduceBy20From150 = () =>
  room.db.exec(`INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount, status)
                VALUES ('满减', 150, 20, 1)`)

describe('adding', () => {
  test('charges an empty order its fees, and keeps their rates when the store changes them', async () => {
    chargeFees()
    seat('A', 1, [], { guest_count: 3 })
    await addFish('A')
    expect(order('A')).toMatchObject({ original_amount: 50, final_amount: 61 })
    room.db.exec('UPDATE additional_fee_configs SET amount = 30')
    await addFish('A')
    expect(order('A')).toMatchObject({ original_amount: 100, final_amount: 116 })
    expect(order('A').updated_at).not.toBe(earlier)
  })

  test.each([
    { had: 5, final_amount: 130 },
    { had: 30, final_amount: 120 },
  ])(
    'gives the better of a reduction of $had and the one now reached',
    async ({ had, final_amount }) => {
      reduceBy20From150()
      seat('A', 1, [[100, 1]], { final_amount: 100 - had })
      await addFish('A')
      expect(order('A')).toMatchObject({ final_amount })
    },
  )

  test('refuses more than is in stock, and a closed order', async () => {
    seat('A', 1, [], { status: 'completed' })
    await submitAddDishes(
      {},
      'A',
      [dishLine(fish, { quantity: 3 })],
      [{ ...fish, stock_enabled: 1, stock: 2 }],
    )
    await addFish('A')
    expect(room.told).toEqual(['「鱼」库存不足（剩 2，需 3）', '订单已结账/取消，不能增菜'])
  })
})

describe('a free order', () => {
  const free = { pay_method: 'free', final_amount: 0 }
  beforeEach(() => {
    chargeFees()
    const lines: Line[] = [
      [33.33, 1],
      [12.34, 3],
    ]
    seat('F', 1, lines, { ...free, discount_rate: 0.88, discount_amount: 8.44, guest_count: 2 })
  })

  test('stays free to the fen, whatever part of it is returned, moved or split off', async () => {
    await giveBack(2, 1)
    expect(order('F')).toMatchObject(free)
    await transfer(1, 2)
    expect(order('F')).toMatchObject({ ...free, table_id: 2 })
    await split(2, 3, [1, 1])
    expect([order('F'), newest()]).toMatchObject([free, { ...free, table_id: 3 }])
    await merge(2, 3)
    expect(order('F')).toMatchObject(free)
  })

  test('costs nothing either where a part of it joins an order that is paid', async () => {
    room.db.exec('UPDATE additional_fee_configs SET enabled = 0')
    seat('B', 2, [[50, 1]])
    await split(1, 2, [1, 1])
    expect([order('F'), order('B')]).toMatchObject([
      free,
      { original_amount: 50, final_amount: 50 },
    ])
  })

  // At 8.8折 and with 10 %, and with the fixed fee of a party that pays.
  test.each<[string, number, () => Promise<unknown>]>([
    ['are added', 44 + 5, () => addFish('F')],
    [
      'come from another table',
      44 + 5 + 4,
      async () => {
        seat('B', 2, [[50, 1]])
        await merge(1, 2)
      },
    ],
  ])('does not give away the dishes that %s', async (_, final_amount, join) => {
    await join()
    expect(order('F')).toMatchObject({ pay_method: null, final_amount })
  })

  test('costs nothing again once a dish that joined it is returned', async () => {
    await addFish('F')
    await giveBack(3, 1)
    expect(order('F')).toMatchObject({ final_amount: 0 })
    expect(room.question.mock.lastCall![0]).toContain('退菜金额：¥50.00\n应收减少：¥49.00')
    // It would come out in the next test.
    await vi.waitUntil(() => room.notices.length)
  })
})

describe('returning', () => {
  test('a part splits the line, records its cost, and tells the kitchen', async () => {
    room.db.exec(`INSERT INTO dishes (id, name, price, cost_price) VALUES (1, '菜1', 20, 7.1)`)
    const row = { discount_rate: 8, serving_status: 1, kitchen_printed: 1, spec_name: '大份' }
    seat('A', 1, [[20, 3, row]], {
      original_amount: 48,
      final_amount: 48,
    })
    await giveBack(1, 2)
    expect(room.rows('SELECT * FROM order_items')).toMatchObject([
      { quantity: 1, subtotal: 20, status: 0 },
      { quantity: 2, subtotal: -40, status: 2, is_returned: 1, kitchen_printed: 1 },
    ])
    expect(room.rows('SELECT * FROM order_item_refunds')).toMatchObject([
      { refund_amount: 32, refund_reason: '上错菜 - 太咸', is_served: 1, cost_amount: 14.2 },
    ])
    expect(order('A')).toMatchObject({ original_amount: 16, final_amount: 16 })
    await vi.waitUntil(() => room.notices.length)
    expect(room.notices).toEqual([
      ['退菜通知', '桌台：A1', '菜品：菜1（大份） x2', '原因：上错菜', '操作人：老王'],
    ])
    expect(room.question.mock.lastCall![0]).toContain('确定要退菜 菜1（大份） x2 吗？')
  })

  test('on the orders page tells the kitchen of the dishes that it has', async () => {
    seat('A', 1, [
      [20, 3, { kitchen_printed: 1 }],
      [10, 1],
      [5, 1],
    ])
    await refundDishes('A', part(1, 2), part(2, 1))
    await vi.waitUntil(() => room.notices.length)
    expect(room.notices).toEqual([
      ['退菜通知', '桌台：A1', '菜品：菜1 x2', '原因：订单页退菜', '操作人：老王'],
    ])
  })

  test('scales the reduction, and leaves of an emptied order only the fees of its guests', async () => {
    chargeFees()
    // 100 − 10 % − 10 + 6 + 10
    seat(
      'A',
      1,
      [
        [20, 1],
        [80, 1],
      ],
      { guest_count: 3, discount_rate: 0.9, discount_amount: 10, final_amount: 96 },
    )
    await giveBack(1, 1)
    expect(order('A')).toMatchObject({ discount_amount: 8, final_amount: 80 - 8 - 8 + 6 + 8 })
    await giveBack(2, 1)
    expect(order('A')).toMatchObject({ original_amount: 0, final_amount: 6, status: 'confirmed' })
    expect(await startTableCheckout('A')).toBe(false)
    expect(room.told.at(-1)).toBe('订单没有可结账的菜品，关闭订单请到 收银台 → 取单 → 清空')
  })

  test('leaves a weight of three places', async () => {
    seat('A', 1, [[33.3, 0.3]])
    await giveBack(1, 0.1)
    expect(line(1)).toMatchObject({ quantity: 0.2, subtotal: 6.66 })
  })
})

test.each<[string, number | null, string[], string]>([
  ["a colleague's", 2, [], '。同事的订单需要“查看所有订单”权限'],
  ['the own', 1, [], ''],
  ["nobody's", null, [], ''],
  ["a colleague's", 2, ['view_all_orders'], ''],
])(
  'who may not cash at the table learns whether 取单 shows %s order',
  async (_, employee_id, permissions, hint) => {
    room.db.exec(
      "INSERT INTO employees (id, username, password, name) VALUES (2, 'li', 'x', '李四')",
    )
    seat('A', 1, [[10, 1]], { employee_id })
    useUserStore().userInfo = { id: 1, username: 'w', name: '小王', role: '收银员', permissions }
    expect(await startTableCheckout('A')).toBe(false)
    expect(room.told).toEqual([`您没有"桌台结账"权限，请到 收银台 → 取单 结账${hint}`])
  },
)

test('a transfer takes every open order along, and names the new table to the kitchen', async () => {
  seat('A', 1, [[10, 1, { kitchen_printed: 1, serving_status: 1 }]])
  seat('B', 1, [[10, 1]], { status: 'pending' })
  seat('paid', 1, [[10, 1]], { status: 'completed' })
  await transfer(1, 2)
  expect(['A', 'B', 'paid'].map((no) => order(no).table_id)).toEqual([2, 2, 1])
  expect(order('A').updated_at).not.toBe(earlier)
  expect(room.statuses()).toEqual([0, 1, 0, 0])
  await vi.waitUntil(() => room.notices.length)
  expect(room.notices[0].slice(0, 3)).toEqual(['转台通知', '桌台：A2', '桌台 A1 → 桌台 A2'])
})

describe('merging', () => {
  test('joins all orders of the sources to the newest of the target, with one reduction', async () => {
    reduceBy20From150()
    seat('old', 3, [[1, 1]])
    seat('A', 1, [[60, 1]], { final_amount: 45 })
    seat('B', 1, [[40, 1]])
    seat('C', 2, [[30, 1]])
    seat('T', 3, [[50, 1]], { final_amount: 45 })
    await merge(3, 1, 2)
    expect(order('T')).toMatchObject({ original_amount: 180, final_amount: 160 })
    expect(order('A')).toMatchObject({ status: 'merged', final_amount: 45 })
    expect(order('old')).toMatchObject({ status: 'confirmed', final_amount: 1 })
    expect(line(2)).toMatchObject({ order_no: 'T', order_id: order('T').id })
    expect(room.statuses()).toEqual([0, 0, 1, 0])
  })

  test('names the deposit that the joint bill will not take', async () => {
    room.db
      .exec(`INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
                  VALUES (7, 1, '1', '${earlier}', 50, 1), (8, 2, '2', '${earlier}', 30, 1)`)
    seat('A', 1, [[60, 1]], { reservation_id: 7 })
    seat('T', 2, [[40, 1]], { reservation_id: 8 })
    room.db.exec('UPDATE order_items SET kitchen_printed = 1')
    await merge(2, 1)
    expect(room.question.mock.lastCall![0]).toBe(
      '确定要将 2 个桌台合并到桌台 A2 吗？\n桌台 A1 的押金 ¥50.00 不会抵扣合并后的账单，并台后请在「预订管理」中退还',
    )
  })

  test('a combo into an order with fees ends them, until it leaves again', async () => {
    chargeFees()
    seat('T', 1, [[50, 1]], { final_amount: 57, discount_rate: 0 })
    seat('A', 2, [[100, 1, { combo_id: 7, combo_allow_marketing: 0 }]])
    await merge(1, 2)
    const request = await startTableCheckout('T')
    if (!request) throw new Error('refused')
    expect(request).toMatchObject({
      finalAmount: 150,
      discountRate: 10,
      resumedUpdatedAt: order('T').updated_at,
      cartItems: [{ combo_allow_marketing: null }, { combo_allow_marketing: 0 }],
    })
    runStatements(room.db, writeOrderFees('T', request.cartItems, request.additionalFees!))
    expect(room.rows('SELECT amount FROM order_additional_fees')).toEqual([])
    await split(1, 2, [2, 1])
    expect(order('T').final_amount).toBe(57)
  })
})

describe('splitting', () => {
  test('a part opens an order on a free table, with its share of the reduction and of the fees in percent', async () => {
    chargeFees()
    const marks = { serving_status: 1, kitchen_printed: 1, spec_name: '大份', remark: '少盐' }
    seat(
      'A',
      1,
      [
        [30, 3, marks],
        [10, 1],
      ],
      { guest_count: 2, final_amount: 100 - 10 + 4 + 10 },
    )
    await split(1, 2, [1, 1])
    expect(order('A')).toMatchObject({ original_amount: 70, final_amount: 70 - 7 + 4 + 7 })
    expect(newest()).toMatchObject({
      table_id: 2,
      status: 'confirmed',
      remark: '拆台转入',
      order_time: earlier,
      final_amount: 30 - 3 + 3,
    })
    expect(line(1)).toMatchObject({ quantity: 2, subtotal: 60 })
    expect(line(3)).toMatchObject({ ...marks, order_id: newest().id, quantity: 1, subtotal: 30 })
    expect(room.statuses()).toEqual([1, 1, 0, 0])
  })

  test('leaves alone what the table it comes from has to tell head office', async () => {
    seat('A', 1, [[10, 2]])
    room.db.exec('UPDATE tables SET local_modified = 2 WHERE id = 1')
    await split(1, 2, [1, 1])
    expect(room.rows('SELECT local_modified FROM tables WHERE id = 1')).toEqual([
      { local_modified: 2 },
    ])
  })

  test('an odd fen of the reduction is given once', async () => {
    seat('A', 1, [[10, 2]], { final_amount: 19.95 })
    await split(1, 2, [1, 1])
    expect([order('A').final_amount, newest().final_amount]).toEqual([9.97, 9.98])
  })

  test('an emptied order ends as it stood, and the table is free with its last one', async () => {
    seat('A', 1, [[40, 1]], { final_amount: 36 })
    seat(
      'B',
      1,
      [
        [20, 1],
        [5, 1, { is_gift: 1 }],
      ],
      { original_amount: 20, final_amount: 20 },
    )
    seat('T', 2, [[50, 1]], { final_amount: 49 })
    await split(1, 2, [1, 1], [2, 1])
    expect(order('A')).toMatchObject({ status: 'split', original_amount: 40, final_amount: 36 })
    expect(order('B')).toMatchObject({ status: 'confirmed', final_amount: 0 })
    expect(order('T')).toMatchObject({ original_amount: 110, final_amount: 105 })
    expect(room.statuses()).toEqual([1, 1, 0, 0])
    await split(1, 2, [3, 1])
    expect(room.statuses()).toEqual([0, 1, 0, 0])
  })

  test('an order that was transferred to the target meanwhile is not split into itself', async () => {
    seat('A', 1, [[40, 1]])
    await transfer(1, 2)
    await split(1, 2, [1, 1])
    expect(room.told.at(-1)).toBe('拆台失败：源订单 A 状态已变化（可能已结账），拆台失败')
    expect(order('A').status).toBe('confirmed')
  })
})

describe('the kitchen hears of the dishes that it has under way', () => {
  const printed = { kitchen_printed: 1 }
  const served = { ...printed, serving_status: 1 }
  beforeEach(() => {
    seat('A', 1, [
      [10, 2, { ...printed, spec_name: '大份' }],
      [10, 1, served],
    ])
    seat('served', 2, [[10, 1, served]])
    seat('held', 3, [[10, 1]], { status: 'pending' })
    seat('T', 4, [[10, 1, printed]])
  })
  const moved = ['转台通知', '桌台：A4', '桌台 A1 → 桌台 A4']

  test.each<[string, () => unknown, string[]]>([
    ['joined to another table', () => merge(4, 1, 2, 3), moved],
    ['moved with others', () => split(1, 4, [1, 1], [2, 1]), [...moved, '菜品：菜1（大份） x1']],
  ])('%s', async (_, change, notice) => {
    await change()
    await vi.waitFor(() => expect(room.notices).toEqual([[...notice, '操作人：老王']]))
  })

  test('returned from a takeaway order', async () => {
    seat('W', 1, [[10, 1, printed]], { table_id: null, customer_no: 'A0007' })
    await refundDishes('W', part(6, 1))
    await vi.waitUntil(() => room.notices.length)
    expect(room.notices[0].slice(0, 2)).toEqual(['退菜通知', '菜品：菜6 x1'])
    expect(room.notices[0].at(-1)).toBe('取餐号：A0007')
  })

  /** Fish for table A4, whose ticket prints in this window or another until it is let. */
  async function printFish(printing: string) {
    const { dispatch } = window.mensaro.print
    let letPrint = () => {}
    const printed = new Promise<void>((resolve) => (letPrint = resolve))
    const sent = vi.fn(async (job: PrintJob) => {
      await printed
      return dispatch(job)
    })
    Object.assign(window.mensaro.print, { dispatch: sent })
    if (printing === 'another') vi.resetModules()
    const { submitAddDishes } = await import('./orderActions')
    await submitAddDishes({}, 'T', [{ ...dishLine(fish), quantity: 3 }], [fish])
    await vi.waitUntil(() => sent.mock.calls.length)
    return letPrint
  }

  test.each(['this', 'another'])(
    'returned on the orders page while %s window prints the ticket',
    async (printing) => {
      const letPrint = await printFish(printing)
      await refundDishes('T', part(6, 1))
      letPrint()
      await vi.waitUntil(() => room.notices.length)
      expect(room.notices[0].slice(0, 3)).toEqual(['退菜通知', '桌台：A4', '菜品：鱼 x1'])
    },
  )

  test('returned one by one, and at another table, while the ticket prints', async () => {
    const letPrint = await printFish('this')
    await refundDishes('T', part(6, 1))
    await giveBack(6, 1)
    await merge(1, 4)
    await giveBack(6, 1)
    letPrint()
    const returned = () => room.notices.filter(([title]) => title === '退菜通知')
    await vi.waitFor(() => expect(returned()).toHaveLength(3))
    expect(returned().map((notice) => notice[2])).toEqual(Array(3).fill('菜品：鱼 x1'))
  })

  test('cleared while another window prints the ticket', async () => {
    const letPrint = await printFish('another')
    room.db.exec('UPDATE order_items SET kitchen_printed = 0 WHERE id = 5')
    await deleteOpenOrder({ orderNo: 'T' }, [
      { sql: `DELETE FROM order_items WHERE order_no = 'T'` },
    ])
    letPrint()
    await vi.waitUntil(() => room.notices.length)
    expect(room.notices[0][0]).toBe('删单通知')
  })

  test('cleared in two windows at once', async () => {
    const remove = {
      sql: `DELETE FROM orders WHERE order_no = 'T'`,
      ...{ minChanges: 1, errorMessage: '订单已被处理' },
    }
    const clear = () => deleteOpenOrder({ orderNo: 'T' }, [remove])
    const ends = await Promise.allSettled([clear(), clear()])
    expect(ends.map(({ status }) => status)).toEqual(['fulfilled', 'rejected'])
  })

  test('and not of others', async () => {
    await giveBack(4, 1)
    await split(2, 4, [3, 1])
    await transfer(3, 2)
    await split(2, 3, [4, 1])
    await giveBack(5, 1)
    await vi.waitUntil(() => room.notices.length)
    expect(room.notices.map((notice) => notice[2])).toEqual(['菜品：菜5 x1'])
  })
})

describe('the fee of a private room', () => {
  beforeEach(() => {
    room.db.exec(`UPDATE tables SET type = '包间', service_fee_enabled = 1, service_fee = 10,
                  service_fee_type = 'percentage' WHERE id IN (1, 2)`)
  })
  const combo = { combo_id: 7, combo_allow_marketing: 0 }
  const delivered = { remark: '[在线-堂食] 王先生', service_fee: 6, final_amount: 106 }
  const reduced = {
    discount_rate: 0.8,
    discount_amount: 20,
    wipe_zero_amount: 5,
    service_fee: 7.5,
    final_amount: 82.5,
  }

  test.each<[string, Line[], SqlRow, () => unknown, [fee: number, due: number]]>([
    [
      'follows a returned dish',
      [
        [100, 1],
        [900, 1],
      ],
      {},
      () => giveBack(2, 1),
      [10, 110],
    ],
    [
      'follows one that the orders page returned',
      [
        [100, 1],
        [900, 1],
      ],
      {},
      () => refundDishes('A', part(2, 1)),
      [10, 110],
    ],
    ['is taken of guests who reserved', [], {}, () => addFish('A'), [5, 55]],
    ['counts what reductions leave', [[100, 1]], reduced, () => addFish('A'), [11.5, 126.5]],
    ['ends with a combo', [[100, 1]], {}, () => merge(1, 2), [0, 150]],
    ['of an order from outside stays', [[100, 1]], delivered, () => addFish('A'), [6, 156]],
    ['ends in a transfer to the hall', [[100, 1]], {}, () => transfer(1, 3), [0, 100]],
    ['goes by the new table after it', [[100, 1]], {}, leaveRoom, [0, 150]],
  ])('%s', async (_, lines, row, change, amounts) => {
    const gross = lines.reduce((sum, [price]) => sum + price, 0)
    const fee = gross / 10
    seat('A', 1, lines, lines.length ? { service_fee: fee, final_amount: gross + fee, ...row } : {})
    seat('B', 2, [[50, 1, combo]])
    await change()
    const { service_fee, final_amount } = order('A')
    expect([service_fee, final_amount]).toEqual(amounts)
  })

  async function leaveRoom() {
    await transfer(1, 3)
    await addFish('A')
  }
})

describe('an open order gets what the cashier would give it', () => {
  const happyHour = `INSERT INTO time_discounts (name, discount_rate, start_time, end_time)
                     VALUES ('午市', 0.5, '11:00', '13:00')`
  const off12 = `INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount)
                 VALUES ('满减', 100, 12)`
  test.each<[string, string, number[], number, () => unknown, number]>([
    ['for a dish added to its happy hour', happyHour, [100], 50, () => addFish('A'), 75],
    ['for a table that joins it', happyHour, [100], 50, () => merge(1, 2), 60],
    ['for what a return leaves', off12, [150, 50], 188, () => giveBack(2, 1), 138],
    ['also from the orders page', off12, [150, 50], 188, () => refundDishes('A', part(2, 1)), 138],
  ])('%s', async (_, offer, prices, final_amount, change, due) => {
    room.db.exec(offer)
    seat(
      'A',
      1,
      prices.map((price) => [price, 1]),
      { final_amount },
    )
    seat('B', 2, [[20, 1]], { final_amount: 10 })
    await change()
    expect(order('A').final_amount).toBe(due)
  })

  test('and its table is told where the sum of two parties changes', async () => {
    seat('A', 1, [[100, 1]], { discount_rate: 0.9, discount_amount: 10, final_amount: 90 })
    seat('T', 2, [[40, 1]])
    await merge(2, 1)
    expect(room.question.mock.lastCall![0]).toContain('\n合计 ¥130.00 → ¥140.00')
  })
})

describe('a reduction of single dishes ends with them', () => {
  const paid = { status: 'completed' }
  const member = { discount_rate: 0.95, discount_amount: 3.49 }
  const pork = { ...fish, price: 97.6 }
  const addPork = () => submitAddDishes({}, 'A', [dishLine(pork)], [pork])
  const refund = (id: number, quantity: number) => () => refundDishes('A', part(id, quantity))
  const tea: Line[] = [
    [13.7, 2, { paid_amount: 20.55 }],
    [18.9, 1, { paid_amount: 15.12 }],
  ]
  const beer: Line[] = [
    [15.6, 1],
    [9.9, 1],
  ]
  const wine: Line[] = [
    [36.5, 1],
    [33.3, 1],
  ]

  beforeEach(() =>
    room.db.exec(`
      INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids)
      VALUES ('酒水', 0.8, 'dish', '[2]');
      INSERT INTO second_half_price (name, dish_ids) VALUES ('第二份半价', '[1]')`),
  )

  test.each<[string, Line[], number, SqlRow, () => unknown, number[]]>([
    ['returned at the table', beer, 23.52, {}, () => giveBack(2, 1), [15.6]],
    ['and stays with them', beer, 23.52, {}, () => giveBack(1, 1), [7.92]],
    ['returned on the orders page', beer, 23.52, {}, refund(2, 1), [15.6]],
    ['moved to another table', beer, 23.52, {}, () => split(1, 2, [2, 1]), [15.6, 7.92]],
    ['half of a pair returned', [[13.7, 2]], 20.55, {}, () => giveBack(1, 1), [13.7]],
    ['a pair taken apart', [[13.7, 2]], 20.55, {}, () => split(1, 2, [1, 1]), [13.7, 13.7]],
    ['a pair refunded', tea, 35.67, paid, refund(1, 2), [15.12]],
    ['another dish refunded', tea, 35.67, paid, refund(2, 1), [20.55]],
    ['and is not given beside the rate', wine, 63.14, member, addPork, [159.03]],
  ])('%s', async (_, lines, final_amount, row, change, due) => {
    seat('A', 1, lines, { final_amount, ...row })
    await change()
    const orders = room.rows('SELECT final_amount FROM orders ORDER BY id')
    expect(orders.map((each) => each.final_amount)).toEqual(due)
  })

  test('and is known as theirs to the payment, unless the order had other promotions', async () => {
    seat('A', 1, wine, { final_amount: 63.14 })
    expect(await startTableCheckout('A')).toMatchObject({
      lineReductions: [0, expect.closeTo(6.66)],
    })
    room.db.exec('UPDATE time_discounts SET discount_rate = 0.5')
    expect(await startTableCheckout('A')).toMatchObject({ lineReductions: [] })
  })
})

describe('a party pays fixed fees once', () => {
  beforeEach(() => {
    chargeFees()
    room.db
      .exec(`UPDATE tables SET type = '包间', service_fee_enabled = 1, service_fee_type = 'fixed',
                  service_fee = id * 10 WHERE id IN (1, 2)`)
    // 100 + 10 for the room, 4 for two guests and 10 %
    const amounts = { service_fee: 10, final_amount: 124, guest_count: 2 }
    seat(
      'A',
      1,
      [
        [60, 1],
        [40, 1],
      ],
      amounts,
    )
    runStatements(
      room.db,
      writeOrderFees(
        'A',
        [],
        [
          { ...tea, amount: 4 },
          { ...service, amount: 10 },
        ],
      ),
    )
  })
  const rate = { base_amount: 0 }
  const tea = { ...rate, fee_config_id: 1, fee_name: '茶', fee_type: 'per_guest', config_amount: 2 }
  const service = {
    ...{ ...rate, fee_config_id: 3, fee_name: '服务', fee_type: 'percentage', config_amount: 10 },
  }

  test.each<[string, () => unknown, [left: number, moved: number]]>([
    ['moved, at the new room’s', () => transfer(1, 2), [134, 0]],
    ['moved to the hall', () => transfer(1, 3), [114, 0]],
    ['split, only for what stays', () => split(1, 2, [1, 1]), [40 + 10 + 4 + 4, 66]],
    ['split whole, for what moved', () => split(1, 2, [1, 1], [2, 1]), [124, 134]],
  ])('%s', async (_, change, dues) => {
    await change()
    const moved = newest().order_no === 'A' ? 0 : newest().final_amount
    expect([order('A').final_amount, moved]).toEqual(dues)
    if (!moved) return
    await addFish(String(newest().order_no))
    expect(newest().final_amount).toBe(Number(moved) + 55)
  })

  test('and hands them on with its deposit named', async () => {
    room.db
      .exec(`INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
                  VALUES (7, 1, '1', '${earlier}', 50, 1);
                  UPDATE orders SET reservation_id = 7; UPDATE order_items SET kitchen_printed = 1`)
    await split(1, 3, [1, 1], [2, 1])
    expect(room.question.mock.lastCall![0]).toBe(
      '确定要将桌台 A1 的 2 项菜品拆分到桌台 A3 吗？\n合计 ¥124.00 → ¥114.00\n桌台 A1 的押金 ¥50.00 不会抵扣拆出的账单，拆台后请在「预订管理」中退还',
    )
  })
})

test('a table pays no fee that the store began to charge after its order', async () => {
  seat('A', 1, [[50, 1]])
  chargeFees()
  expect(await startTableCheckout('A')).toMatchObject({ finalAmount: 50, additionalFees: [] })
})

describe('when the answer is lost', () => {
  beforeEach(() => {
    vi.spyOn(console, 'error').mockReturnValue()
    seat('A', 1, [[10, 3, { kitchen_printed: 1 }]])
    loseAnswer()
  })

  test('a return is still found to stand, and reaches the kitchen', async () => {
    await giveBack(1, 1)
    expect(room.told).toEqual(['退菜成功'])
    await vi.waitUntil(() => room.notices.length)
  })

  test('and so is the end of an order', async () => {
    await deleteOpenOrder({ orderNo: 'A' }, [{ sql: `DELETE FROM orders WHERE order_no = 'A'` }])
    await vi.waitUntil(() => room.notices.length)
  })

  test('and so is the question after it, the next press adds nothing', async () => {
    const { query } = window.mensaro.db
    const reads = vi.spyOn(window.mensaro.db, 'query')
    reads.mockImplementation((...read) =>
      line(2) ? Promise.reject(new Error('连接已断开')) : query(...read),
    )
    const attempt = {}
    expect(await addFish('A', attempt)).toBe(false)
    reads.mockRestore()
    expect(await addFish('A', attempt)).toBe(true)
    expect(room.told).toEqual([
      '增菜失败：连接已断开',
      '上一次增菜已经成功，本次没有再提交，请核对订单',
    ])
    expect(order('A').final_amount).toBe(80)
    await vi.waitUntil(() => line(2).kitchen_printed)
  })
})

test('a refused helping is not taken for the same one before it, and can be tried again', async () => {
  const isCooked = (id: number) => vi.waitUntil(() => line(id).kitchen_printed)
  seat('A', 1, [])
  await addFish('A')
  await isCooked(1)
  const attempt = {}
  await room.outrun(pay('A'), () => addFish('A', attempt))
  expect(room.told.at(-1)).toContain('增菜失败')
  room.db.exec(`UPDATE orders SET status = 'confirmed'`)
  await addFish('A', attempt)
  expect(order('A').final_amount).toBe(100)
  await isCooked(2)
})

const pay = (no: string) => `UPDATE orders SET status = 'completed' WHERE order_no = '${no}'`
const returnAll = 'UPDATE order_items SET status = 2, is_returned = 1 WHERE id = 1'
const returnOne = 'UPDATE order_items SET quantity = 2 WHERE id = 1'
const moveAway = `UPDATE order_items SET order_no = 'B' WHERE id = 1`
const addLine = `INSERT INTO order_items (order_id, order_no, price, quantity) VALUES (1, 'A', 5, 1)`
const grow = `${addLine}; UPDATE orders SET updated_at = datetime('now') WHERE order_no = 'A'`
const orderAt = (table: number) =>
  `INSERT INTO orders (order_no, table_id, status, final_amount, order_time)
   VALUES ('C', ${table}, 'confirmed', 5, datetime('now'))`
const book = (table: number) =>
  `INSERT INTO table_reservations (table_id, phone, reservation_time)
   VALUES (${table}, '1', datetime('now', 'localtime'))`
const setTable = (id: number, status: number) =>
  `UPDATE tables SET status = ${status} WHERE id = ${id}`

test.each<[told: string, meanwhile: string, action: () => Promise<unknown>]>([
  ['增菜失败：订单状态已变化（可能已结账），增菜失败', pay('A'), () => addFish('A')],
  ['退菜失败：订单状态已变化（可能已结账），无法退菜', pay('A'), () => giveBack(1, 1)],
  ['退菜失败：菜品「菜1」已被退菜或转移，请刷新后重试', returnAll, () => giveBack(1, 3)],
  ['退菜失败：菜品「菜1」数量已变化，请刷新后重试', returnOne, () => giveBack(1, 1)],
  ['退菜失败：菜品「菜1」数量已变化，请刷新后重试', moveAway, () => giveBack(1, 1)],
  ['操作失败：菜品已被退菜或删除，请刷新后重试', returnAll, () => markServed(line(1), () => {})],
  ['转台失败：桌台已被占用或状态已变化，请刷新后重试', book(3), () => transfer(1, 3)],
  ['转台失败：源桌台没有进行中订单（可能已结账），无法转台', pay('A'), () => transfer(1, 3)],
  ['转台失败：桌台状态已变化，请刷新后重试', setTable(1, 0), () => transfer(1, 3)],
  ['转台失败：桌台状态已变化，请刷新后重试', grow, () => transfer(1, 3)],
  ['转台失败：桌台状态已变化，请刷新后重试', orderAt(1), () => transfer(1, 3)],
  ['并台失败：桌台状态已变化，请刷新后重试', grow, () => merge(2, 1)],
  ['并台失败：桌台状态已变化，请刷新后重试', orderAt(1), () => merge(2, 1)],
  ['并台失败：源订单 A 状态已变化（可能已结账），并台失败', pay('A'), () => merge(2, 1)],
  ['并台失败：目标订单状态已变化（可能已结账），并台失败', pay('B'), () => merge(2, 1)],
  ['拆台失败：菜品「菜1」已被退菜或转移，请刷新后重试', returnOne, () => split(1, 3, [1, 3])],
  ['拆台失败：源订单 A 状态已变化（可能已结账），拆台失败', pay('A'), () => split(1, 3, [1, 1])],
  ['拆台失败：源订单 A 状态已变化（可能已结账），拆台失败', addLine, () => split(1, 3, [1, 3])],
  ['拆台失败：目标订单状态已变化（可能已结账），拆台失败', pay('B'), () => split(1, 2, [1, 1])],
  ['拆台失败：桌台状态已变化，请刷新后重试', orderAt(1), () => split(1, 3, [1, 3])],
  ['拆台失败：桌台已被占用或状态已变化，请刷新后重试', setTable(3, 3), () => split(1, 3, [1, 1])],
  ['拆台失败：桌台已被占用或状态已变化，请刷新后重试', setTable(3, 1), () => split(1, 3, [1, 1])],
])('another window was quicker: %s', async (told, meanwhile, action) => {
  seat('A', 1, [[10, 3]])
  seat('B', 2, [[20, 1]])
  expect(await room.outrun(meanwhile, action)).toEqual({ wrote: false, told })
})
