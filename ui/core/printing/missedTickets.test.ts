/*
 * Tests the warning about kitchen tickets that did not come out, against a database behind the
 * page bridge and a fake print service. Each test stores orders with their kitchen notes, lets
 * tickets fail, print or change hands, and then reads three things: the warning left to the staff,
 * the dishes on `paper` and the notes still in unfinished_work. Since much of this goes on after a
 * call has returned, many checks wait for their state.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { formatLocalDateTime } from '@/common/time'
import type { Connection, Row } from '@/host/db/connection'
import type { PrintJob } from '@/host/services/printing/printJob'
import { runStatements } from '@/testing/database'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { closeWarning, leftToStaff } from '@/ui/core/leftToStaff'
import { noteKitchenTicket } from '@/ui/lib/orders/kitchenRecord'
import { autoPrintKitchenOrder } from './kitchenTickets'
import { tellMissedTickets } from './missedTickets'

vi.mock('element-plus', () => import('@/testing/messages'))

let db: Connection
/**
 * Whether the fake printer succeeds. It starts as false, so a test begins with tickets that fail.
 */
let works: boolean
/** What lies in the kitchen. */
let paper: string[]

beforeEach(async () => {
  for (const name of ['debug', 'error', 'warn'] as const)
    vi.spyOn(console, name).mockImplementation(() => {})
  db = openPageBridge()
  db.exec(`INSERT INTO printers (id, name, type, status) VALUES (901, '厨房', 'kitchen', 1);
    INSERT INTO tables (id, number) VALUES (901, 'A01')`)
  works = false
  paper = []
  Object.assign(window.mensaro, {
    table: { notifyChanged: () => void tellMissedTickets() },
    print: {
      // Puts the dishes of one ticket on paper as one entry and reports success only while `works`
      // is set; a failed job leaves nothing on paper.
      async dispatch({ orderData }: PrintJob) {
        if (works) paper.push(orderData!.items.map(({ dish_name }) => dish_name).join())
        return { success: works }
      },
      addHistory: async () => ({ success: false }),
    },
  })
  // The module under test keeps its warning from one test to the next. With no tickets on record
  // this call closes it.
  await tellMissedTickets()
})

/** Of one moment, or a minute that ends in mid-test would tell two times of one order. */
const now = Date.now()
/**
 * Gives the local time text that the notes are compared with; its characters 11 to 16 are the hour
 * and minute shown in a warning.
 */
const ago = (minutes: number) => formatLocalDateTime(new Date(now - minutes * 60_000))

/** An order in the books, as a power cut may leave it. */
function store(order: string, dish: string, { table = 'NULL', remark = '', minutes = 1 } = {}) {
  // Stores an order with one dish, twice in the large size, and notes it for the kitchen. The note
  // is then dated back, by a minute unless told otherwise, because a ticket noted within the last
  // five seconds still counts as about to print.
  db.exec(`INSERT INTO orders (order_no, customer_no, table_id, status)
      VALUES ('${order}', '${order}', ${table}, 'completed');
    INSERT INTO order_items (order_id, order_no, dish_name, spec_name, price, quantity)
    SELECT id, order_no, '${dish}', '大份', 9, 2 FROM orders WHERE order_no = '${order}'`)
  runStatements(db, [noteKitchenTicket(order, remark)])
  db.exec(`UPDATE unfinished_work SET begun_at = '${ago(minutes)}'
    WHERE key IN (SELECT CAST(id AS TEXT) FROM order_items WHERE order_no = '${order}')`)
}

/**
 * The join goes through the dish, so a note is listed under the order that the dish belongs to
 * now.
 */
const noted = () =>
  db
    .prepare('SELECT order_no FROM unfinished_work JOIN order_items ON id = key')
    .all<Row>()
    .map(({ order_no }) => order_no)
const warning = () => leftToStaff.map(({ message }) => message).join('\n\n')
const settled = () => vi.waitFor(() => expect(leftToStaff).toEqual([]))

test('one warning names all dishes that did not come out, and sends them again in their order', async () => {
  store('7', '生蚝', { minutes: 3, remark: '过敏' })
  await autoPrintKitchenOrder('7')
  store('8', '鱼头', { table: '901', minutes: 2 })
  store('9', '可乐', { table: '901', minutes: 1 })
  // Looks again until all three tickets are listed, since the lock of one that has just failed may
  // still be seen for a moment.
  await vi.waitFor(async () => {
    await tellMissedTickets()
    expect(leftToStaff).toHaveLength(1)
    // The first line of the warning is the general advice; the tickets follow with the oldest
    // first.
    expect(warning().split('\n').slice(1)).toEqual([
      `取餐号 7（${ago(3).slice(11, 16)}）：生蚝（大份） x2。备注：过敏`,
      `桌台 A01（${ago(2).slice(11, 16)}）：鱼头（大份） x2`,
      `桌台 A01（${ago(1).slice(11, 16)}）：可乐（大份） x2`,
    ])
  })
  const { remedy } = leftToStaff[0]
  // The printer still fails, so sending again stops at the first ticket with an error and the
  // warning stays.
  await remedy!.run()
  expect(told.at(-1)).toBe('重新打印失败：厨房打印机全部失败（断电/缺纸/离线）')
  expect(leftToStaff).toHaveLength(1)

  works = true
  // Two clicks at the same moment must still print each dish once, in the order of the warning.
  await Promise.all([remedy!.run(), remedy!.run()])
  expect(paper).toEqual(['生蚝', '鱼头', '可乐'])
  await settled()
  expect(noted()).toEqual([])
})

// The second value runs after the new dish is stored and before the warning is closed. In the
// first case the staff close the warning that is still current, in the second one that a longer
// warning has already replaced.
test.each([
  ['not yet on the list', () => {}],
  ['on a longer list by then', tellMissedTickets],
])(
  'who has told the kitchen closes the warning for good, with one more dish %s',
  async (_, tell) => {
    store('7', '生蚝')
    await tellMissedTickets()
    const [read] = leftToStaff
    store('8', '鱼头')
    await tell()
    closeWarning(read)
    await vi.waitFor(() => expect(warning()).toMatch(/^[^]*鱼头（大份） x2$/))
    expect(warning()).not.toContain('生蚝')
    expect(noted()).toEqual(['8'])

    works = true
    // A dish added later to an order the kitchen knows of must print alone, without the oysters
    // that the staff have dealt with.
    db.exec(`INSERT INTO order_items (order_id, order_no, dish_name, price, quantity)
    SELECT id, '7', '米饭', 2, 1 FROM orders WHERE order_no = '7'`)
    runStatements(db, [noteKitchenTicket('7')])
    await autoPrintKitchenOrder('7')
    expect(paper).toEqual(['米饭'])
  },
)

test('nobody is told of what prints, is about to, or is no longer waited for', async () => {
  store('printing', '生蚝')
  store('new', '鱼头', { minutes: 0 })
  store('cancelled', '可乐')
  store('returned', '米饭')
  store('moved', '面条')
  db.exec(`UPDATE orders SET status = 'cancelled' WHERE order_no = 'cancelled';
    UPDATE order_items SET status = 2 WHERE order_no = 'returned'`)
  // Faked before the first look, so that the timer set by that look and the clock it compares with
  // move together.
  vi.useFakeTimers({ toFake: ['setTimeout', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  // Holding this lock stands for a ticket of the order 'printing' that is on its way to the
  // printer.
  await navigator.locks.request('kitchen ticket printing', async () => {
    // This dish was noted a minute ago, but it now belongs to an order whose own dish is brand
    // new, and the warning stays silent about both for now.
    db.exec(`UPDATE order_items SET order_no = 'new' WHERE order_no = 'moved'`)
    await tellMissedTickets()
    expect(warning()).toBe('')
  })
  await tellMissedTickets()
  expect(warning()).toMatch(/生蚝（大份） x2$/)
  // What should have begun by then was broken off.
  await vi.advanceTimersByTimeAsync(6000)
  // The 6000 ms are the 5000 in which a ticket may begin plus the 1000 that the next look adds.
  await vi.waitFor(() => expect(warning()).toMatch(/、鱼头（大份） x2$/))
})

test('a dish that goes to another order while its ticket prints is neither missed nor cooked twice', async () => {
  store('7', '生蚝')
  store('8', '鱼头')
  let finish = () => {}
  const { dispatch } = window.mensaro.print
  // Holds the job back until `finish` is called, which leaves time to move the dish while its
  // ticket is under way.
  const sent = vi.fn(async (job: PrintJob) => {
    await new Promise<void>((resolve) => (finish = resolve))
    return dispatch(job)
  })
  Object.assign(window.mensaro.print, { dispatch: sent })
  works = true
  const ticket = autoPrintKitchenOrder('7')
  // `finish` does nothing until the job has arrived, so the test must not go on before that.
  await vi.waitUntil(() => sent.mock.calls.length)
  db.exec(`UPDATE order_items SET order_no = '8'`)
  await tellMissedTickets()
  expect(warning()).toMatch(/：鱼头（大份） x2$/)
  // The ticket sent again must not be held back as well. It therefore comes out first, and the one
  // in progress follows after `finish`.
  Object.assign(window.mensaro.print, { dispatch })
  await leftToStaff[0].remedy!.run()
  finish()
  await ticket
  expect(paper).toEqual(['鱼头', '生蚝'])
  expect(noted()).toEqual([])
  await settled()
})

// The note is made while no kitchen printer is in use and must leave nothing on record, or
// switching one on would bring up old dishes.
test('what is sold without a kitchen printer in use is not printed when one is switched on', async () => {
  db.exec('UPDATE printers SET status = 0')
  store('7', '生蚝')
  db.exec('UPDATE printers SET status = 1')
  expect(noted()).toEqual([])
})
