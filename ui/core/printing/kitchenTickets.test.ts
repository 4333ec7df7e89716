import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection, Row } from '@/host/db/connection'
import type { PrintJob } from '@/host/services/printing/printJob'
import { runStatements } from '@/testing/database'
import { told } from '@/testing/messages'
import { openPageBridge } from '@/testing/pageBridge'
import { noteKitchenTicket } from '@/ui/lib/orders/kitchenRecord'
import { printKitchenNotice, printReturnNotice } from './kitchenNotices'
import { autoPrintKitchenOrder, markKitchenPrinted } from './kitchenTickets'

// Messages meant for the screen end up in `told`, where the tests can read them.
vi.mock('element-plus', () => import('@/testing/messages'))

let db: Connection
let jobs: PrintJob[]
let history: { id: number; status: string }[]
/**
 * Decides the outcome of each dispatch. A test replaces it to make the printer fail, or to change
 * the database while a ticket is printing.
 */
let print: (job: PrintJob) => { success: boolean; error?: string }
const rows = (sql: string) => db.prepare(sql).all<Row>()

beforeEach(() => {
  for (const name of ['debug', 'error', 'warn'] as const) {
    vi.spyOn(console, name).mockImplementation(() => {})
  }
  db = openPageBridge()
  db.exec(`
    INSERT INTO printers (id, name, type, status) VALUES
      (901, '停用', 'kitchen', 0), (902, '厨房', 'kitchen', 1), (903, '收银', 'cashier', 1);
    INSERT INTO tables (id, number) VALUES (901, 'A01');
    INSERT INTO orders (id, order_no, table_id, status) VALUES (901, 'R1', 901, 'confirmed');
    INSERT INTO order_items (id, order_id, order_no, dish_name, price, quantity, status, kitchen_printed)
    VALUES (1, 901, 'R1', '牛肉面', 28, 1, 0, 1), (2, 901, 'R1', '鲈鱼', 68, 1, 0, 0),
      (3, 901, 'R1', '退菜', 6, 1, 2, 0)`)
  jobs = []
  history = []
  print = () => ({ success: true })
  Object.assign(window.mensaro, {
    table: { notifyChanged() {} },
    print: {
      dispatch: async (job: PrintJob) => {
        // Recorded before `print` runs, so `jobs.length` inside `print` already counts the current
        // job.
        jobs.push(job)
        return print(job)
      },
      addHistory: async ({ status }: { status: string }) => {
        // `push` returns the new length, which equals the id just given: the first entry gets id 1
        // and lies at index 0, where `updateHistory` finds it again.
        const id = history.push({ id: history.length + 1, status })
        return { success: true, data: { id } }
      },
      updateHistory: async ({ id, status }: { id: number; status: string }) => {
        history[id - 1].status = status
        return { success: true }
      },
    },
  })
})

/** As whoever has ordered its dishes. */
function sendDishes(orderNo = 'R1') {
  // The dishes have to be noted first, since a ticket carries only what is on record as waiting.
  runStatements(db, [noteKitchenTicket(orderNo)])
  return autoPrintKitchenOrder(orderNo)
}

const unprinted = () =>
  rows('SELECT id FROM order_items WHERE kitchen_printed = 0').map(({ id }) => id)

test('one copy that came out marks the lines that it carried, and no others', async () => {
  db.exec(
    `UPDATE print_templates SET template_data = json_set(template_data, '$.printCopies', 3)
     WHERE type = 'kitchen'`,
  )
  print = () => {
    // A dish that is added while the ticket prints.
    db.exec(
      `INSERT INTO order_items (order_id, order_no, dish_name, price, quantity, kitchen_printed)
       VALUES (901, 'R1', '可乐', 6, 1, 0)`,
    )
    return { success: jobs.length === 3 }
  }
  expect(await sendDishes()).toEqual({ printed: true })
  expect(history.map(({ status }) => status)).toEqual(['failed', 'failed', 'success'])
  expect(jobs[0]).toMatchObject({
    printerId: 902,
    printType: 'kitchen',
    orderData: { tableName: 'A01', items: [{ dish_name: '鲈鱼' }] },
  })
  expect(unprinted()).toEqual([3, 4, 5, 6])
})

test('without ids all dishes of the order are marked as printed', async () => {
  expect(await markKitchenPrinted('R1')).toMatchObject({ success: true, data: { changes: 2 } })
  expect(unprinted()).toEqual([])
})

test('nobody is alarmed by a ticket that had nothing to cook', async () => {
  db.exec('UPDATE order_items SET kitchen_printed = 1 WHERE id = 2')
  print = () => ({ success: false })
  expect(await sendDishes()).toEqual({ skipped: true, reason: 'nothing-new' })
  // An order that does not exist ends as not printed, before anything is dispatched and without a
  // message to the staff.
  expect(await sendDishes('deleted')).toMatchObject({ printed: false })
  expect(jobs).toEqual([])
  expect(told).toEqual([])
})

test('two tickets of one order carry each dish once', async () => {
  // Both tickets are requested before either has printed. The second waits for the order's lock
  // and then finds nothing left on record.
  await Promise.all([sendDishes(), sendDishes()])
  expect(jobs.flatMap((job) => job.orderData?.items)).toMatchObject([{ dish_name: '鲈鱼' }])
})

test('a store that has switched off its kitchen printers is told, and cooks nothing twice', async () => {
  db.exec('UPDATE printers SET status = 0 WHERE id = 902')
  expect(await sendDishes()).toEqual({ skipped: true, reason: 'no-printer' })
  // The second attempt changes no rows any more, so `told` below still holds a single warning.
  await sendDishes()
  expect(told).toEqual([
    expect.objectContaining({ message: expect.stringMatching(/^桌台 A01 的菜品没有送到后厨/) }),
  ])
  // The lines keep `kitchen_printed = 0` although they are settled. What keeps them off the next
  // ticket is another mark, so once the printer is back only the new cola is printed.
  expect(unprinted()).toEqual([2, 3])
  db.exec(`UPDATE printers SET status = 1 WHERE id = 902;
    INSERT INTO order_items (order_id, order_no, dish_name, price, quantity)
    VALUES (901, 'R1', '可乐', 6, 1)`)
  await sendDishes()
  expect(jobs).toMatchObject([{ orderData: { items: [{ dish_name: '可乐' }] } }])
  expect(history).toHaveLength(1)
})

// Having no kitchen printer at all differs from having them switched off: no warning appears. The
// earlier dishes are settled just the same, and a printer bought later starts with the cola.
test('a store without a kitchen printer hears nothing, and its dishes stay unprinted', async () => {
  db.exec(`DELETE FROM printers WHERE type = 'kitchen'`)
  expect(await sendDishes()).toEqual({ skipped: true, reason: 'no-printer' })
  expect([told, unprinted()]).toEqual([[], [2, 3]])
  db.exec(`INSERT INTO printers (name, type, status) VALUES ('新厨房', 'kitchen', 1);
    INSERT INTO order_items (order_id, order_no, dish_name, price, quantity)
    VALUES (901, 'R1', '可乐', 6, 1)`)
  await sendDishes()
  expect(jobs).toMatchObject([{ orderData: { items: [{ dish_name: '可乐' }] } }])
})

test('a notice comes behind the ticket that it corrects', async () => {
  // Deliberately not awaited: the ticket has asked for its lock by the time the notice does, and
  // the notice has to queue behind it.
  void sendDishes()
  await printKitchenNotice({ title: '退菜通知', orderNo: 'R1' })
  expect(jobs.map(({ printType }) => printType)).toEqual(['kitchen', 'notice'])
})

test('a notice names the table of its order', async () => {
  await printKitchenNotice({ title: '退菜通知', lines: ['菜品：鲈鱼 x1'], orderNo: 'R1' })
  // The table comes first, ahead of the lines that were passed in.
  expect(jobs).toMatchObject([
    { printType: 'notice', notice: { title: '退菜通知', lines: ['桌台：A01', '菜品：鲈鱼 x1'] } },
  ])
})

// With the printer failing, the dishes go into the message itself, joined by `、`, so the staff can
// pass them on by word of mouth.
test('somebody is told of a return that the kitchen does not hear of', async () => {
  print = () => ({ success: false })
  const part = (dish_name: string, quantity: number) => ({
    line: { dish_name, quantity },
    quantity,
  })
  await printReturnNotice('R1', [part('鲈鱼', 1), part('可乐', 2)], '上错菜')
  expect(told).toEqual(['桌台 A01 的退菜通知没有打印：鲈鱼 x1、可乐 x2。请通知后厨，并检查打印机'])
})
