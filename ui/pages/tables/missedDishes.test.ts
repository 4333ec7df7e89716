import { beforeEach, expect, test } from 'vitest'
import type { PrintJob } from '@/host/services/printing/printJob'
import { runStatements } from '@/testing/database'
import { openDiningRoom, type DiningRoom } from '@/testing/diningRoom'
import { salesOf } from '@/testing/sales'
import { dbQuery } from '@/ui/core/database'
import { leftToStaff } from '@/ui/core/leftToStaff'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { noteKitchenTicket } from '@/ui/lib/orders/kitchenRecord'
import { isPlaced, type StoredLine } from '@/ui/lib/orders/openOrder'
import { readOpenOrders } from '@/ui/lib/tables/tableOrders'
import {
  markServed,
  submitAddDishes,
  submitDishRefund,
  submitMergeTables,
  submitSplitTable,
} from './orderActions'

const now = '2026-03-01 12:00:00'
let room: DiningRoom

/** Tables A1 and A2 with 菜1 and 菜2, which the kitchen lacks, and A3 with 菜3, which is only held. */
beforeEach(async () => {
  room = openDiningRoom()
  const seat = (id: number, status: string, quantity: number) => {
    salesOf(room.db).order(`N${id}`, now, 10 * quantity, { status, table_id: id, updated_at: now })
    salesOf(room.db).line(`N${id}`, id, 10, quantity)
    room.db.exec(`UPDATE tables SET status = 1 WHERE id = ${id}`)
  }
  seat(1, 'confirmed', 3)
  seat(2, 'confirmed', 1)
  seat(3, 'pending', 2)
  runStatements(
    room.db,
    ['N1', 'N2'].map((order) => noteKitchenTicket(order)),
  )
  room.db.exec(`UPDATE unfinished_work SET begun_at = '${now}'`)
  await tellMissedTickets()
})

const line = (id: number) => room.rows<StoredLine>(`SELECT * FROM order_items WHERE id = ${id}`)[0]
const part = (id: number, quantity = 1) => ({ line: line(id), quantity })
const missed = () => leftToStaff[0].message.split('\n').slice(1)

async function sendAgain() {
  const printed: string[] = []
  Object.assign(window.mensaro.print, {
    async dispatch({ orderData }: PrintJob) {
      for (const item of orderData!.items) printed.push(`${item.dish_name} x${item.quantity}`)
      return { success: true }
    },
  })
  await leftToStaff[0].remedy!.run()
  return printed
}

test('dishes that the kitchen lacks stay on record where they go, and held ones are not ordered', async () => {
  const { table } = room
  await submitMergeTables(table(1), [table(2)])
  await submitDishRefund({ ...part(1), reason: '上错菜', remark: '' })
  await submitSplitTable(table(1), table(2), [part(1)])
  await submitSplitTable(table(3), table(4), [part(3)])

  await tellMissedTickets()
  expect(missed()).toEqual([
    '桌台 A1（03-01 12:00）：菜1 x1、菜2 x1',
    '桌台 A2（03-01 12:00）：菜1 x1',
  ])
  expect(await sendAgain()).toEqual(['菜1 x1', '菜2 x1', '菜1 x1'])
})

test.each<[string, number, () => unknown]>([
  ['joins the order', 1, () => submitMergeTables(room.table(1), [room.table(3)])],
  ['is joined by it', 3, () => submitMergeTables(room.table(3), [room.table(1)])],
  ['gets a dish of it', 3, () => submitSplitTable(room.table(1), room.table(3), [part(1, 3)])],
])('a held order that %s is not cooked with it, and counts as placed', async (_, table, move) => {
  await move()
  const [order] = await readOpenOrders(dbQuery, table)
  expect(isPlaced(order)).toBe(true)
  await tellMissedTickets()
  expect(missed().sort()).toEqual(
    [`桌台 A${table}（03-01 12:00）：菜1 x3`, '桌台 A2（03-01 12:00）：菜2 x1'].sort(),
  )
  expect((await sendAgain()).sort()).toEqual(['菜1 x3', '菜2 x1'])
})

test.each<[string, () => unknown]>([
  ['merged into an order that was placed', () => submitMergeTables(room.table(1), [room.table(3)])],
  ['split off', () => submitSplitTable(room.table(3), room.table(1), [part(3, 2)])],
])('who has a held dish %s is told that nobody cooks it yet', async (_, move) => {
  // What was placed before the store had a kitchen printer has no mark either.
  room.db.exec('DELETE FROM unfinished_work')
  const notice = '尚未下单，后厨还没有做：菜3 x2。请到 收银台 → 取单 → 下单'
  await move()
  expect(room.question.mock.lastCall![0]).toMatch(new RegExp(`\\n${notice}$`))
  expect(room.told.at(-1)).toBe(notice)
})

test('a part of a held dish that is split off begins a placed order, and stays held with it', async () => {
  await submitSplitTable(room.table(3), room.table(4), [part(3)])
  const [order] = await readOpenOrders(dbQuery, 4)
  expect(order.status).toBe('confirmed')
  runStatements(room.db, [noteKitchenTicket(order.order_no)])
  await submitMergeTables(room.table(1), [room.table(4)])
  expect(room.told.at(-1)).toMatch(/^尚未下单，后厨还没有做：菜3 x1。/)
  expect(await sendAgain()).toEqual(['菜1 x3', '菜2 x1'])
})

test.each<[string, string, () => unknown]>([
  ['held', 'N3', () => {}],
  [
    'placed, and joined by a held one,',
    'N1',
    () => submitMergeTables(room.table(1), [room.table(3)]),
  ],
])('who orders more on an order that was %s has ordered the rest', async (_, order, join) => {
  await join()
  const soup = { id: 90, name: '汤', price: 5, status: 1 }
  await submitAddDishes({}, order, [dishLine(soup)], [soup])
  expect((await sendAgain()).sort()).toEqual(['汤 x1', '菜1 x3', '菜2 x1', '菜3 x2'])
})

test('what was served or refunded since the warning was given is not cooked again', async () => {
  room.db.exec(`UPDATE orders SET status = 'refunded' WHERE order_no = 'N2'`)
  await markServed(line(1), () => {})
  expect(line(1)).toMatchObject({ serving_status: 1, kitchen_printed: 0 })
  expect(missed()).toHaveLength(2)
  expect(await sendAgain()).toEqual([])
})
