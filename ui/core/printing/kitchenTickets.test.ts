import { beforeEach, expect, test, vi } from 'vitest'
import { formatLocalDateTime } from '@/common/time'
import type { Connection, Row } from '@/host/db/connection'
import type { PrintJob } from '@/host/services/printing/printJob'
import { openPageBridge } from '@/testing/pageBridge'
import { printKitchenNotice, printReturnNotice } from './kitchenNotices'
import { autoPrintKitchenOrder, printForgottenTickets } from './kitchenTickets'

const told = vi.hoisted(() => [] as string[])
vi.mock('element-plus', () => ({
  ElMessage: {
    warning({ message }: { message: string }) {
      told.push(message)
      return { close: () => told.splice(told.indexOf(message), 1) }
    },
  },
}))

let db: Connection
let jobs: PrintJob[]
let history: { id: number; status: string }[]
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
  told.length = 0
  jobs = []
  history = []
  print = () => ({ success: true })
  Object.assign(window.mensaro, {
    print: {
      dispatch: async (job: PrintJob) => {
        jobs.push(job)
        return print(job)
      },
      addHistory: async ({ status }: { status: string }) => {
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
  expect(await autoPrintKitchenOrder('R1')).toEqual({ printed: true })
  expect(history.map(({ status }) => status)).toEqual(['failed', 'failed', 'success'])
  expect(jobs[0]).toMatchObject({
    printerId: 902,
    printType: 'kitchen',
    orderData: { tableName: 'A01', items: [{ dish_name: '鲈鱼' }] },
  })
  expect(unprinted()).toEqual([3, 4, 5, 6])
})

test('what no printer took stays to be printed, and somebody is told until it is', async () => {
  print = () => {
    throw new Error('offline')
  }
  expect(await autoPrintKitchenOrder('R1')).toMatchObject({ printed: false })
  expect(told).toEqual([expect.stringMatching(/^桌台 A01 的厨房单没有打印.*请通知后厨/)])
  expect(unprinted()).toEqual([2, 3])
  db.exec(`UPDATE printers SET status = 0 WHERE type = 'kitchen'`)
  expect(await autoPrintKitchenOrder('R1')).toEqual({ skipped: true, reason: 'no-printer' })
  expect(history).toHaveLength(1)

  db.exec('UPDATE printers SET status = 1')
  print = () => ({ success: true })
  await autoPrintKitchenOrder('R1')
  expect(told).toEqual([])
})

test('nobody is alarmed by a ticket that had nothing to cook', async () => {
  db.exec('UPDATE order_items SET kitchen_printed = 1 WHERE id = 2')
  print = () => ({ success: false })
  expect(await autoPrintKitchenOrder('R1')).toEqual({ skipped: true, reason: 'nothing-new' })
  expect(await autoPrintKitchenOrder('deleted')).toMatchObject({ printed: false })
  expect(jobs).toEqual([])
  expect(told).toEqual([])
})

test('two tickets of one order carry each dish once', async () => {
  await Promise.all([autoPrintKitchenOrder('R1'), autoPrintKitchenOrder('R1')])
  expect(jobs.flatMap((job) => job.orderData?.items)).toMatchObject([{ dish_name: '鲈鱼' }])
})

test('a notice comes behind the ticket that it corrects', async () => {
  void autoPrintKitchenOrder('R1')
  await printKitchenNotice({ title: '退菜通知', orderNo: 'R1' })
  expect(jobs.map(({ printType }) => printType)).toEqual(['kitchen', 'notice'])
})

test('a notice names the table of its order', async () => {
  await printKitchenNotice({ title: '退菜通知', lines: ['菜品：鲈鱼 x1'], orderNo: 'R1' })
  expect(jobs).toMatchObject([
    { printType: 'notice', notice: { title: '退菜通知', lines: ['桌台：A01', '菜品：鲈鱼 x1'] } },
  ])
})

test('somebody is told of a return that the kitchen does not hear of', async () => {
  print = () => ({ success: false })
  const part = (dish_name: string, quantity: number) => ({
    line: { dish_name, quantity },
    quantity,
  })
  await printReturnNotice('R1', [part('鲈鱼', 1), part('可乐', 2)], '上错菜')
  expect(told).toEqual(['桌台 A01 的退菜通知没有打印：鲈鱼 x1、可乐 x2。请通知后厨，并检查打印机'])
})

test('a sale whose ticket a power cut kept from being printed is cooked after the next start', async () => {
  const request = (_name: string, _options: object, work: (lock: object) => unknown) => work({})
  vi.stubGlobal('navigator', { locks: { request } })
  const ago = (minutes: number) => formatLocalDateTime(new Date(Date.now() - minutes * 60_000))
  const paid = (order: string, minutes: number) =>
    db.exec(`INSERT INTO orders (order_no, status, order_time)
      VALUES ('${order}', 'completed', '${ago(minutes)}');
      INSERT INTO order_items (order_id, order_no, dish_name, price, quantity)
      SELECT id, order_no, '生蚝', 33.3, 1 FROM orders WHERE order_no = '${order}'`)
  const sold = { CUT: 2, TRIED: 2, TOLD: 3, OLD: 90, NEW: 0 }
  for (const [order, minutes] of Object.entries(sold)) paid(order, minutes)
  db.exec(`INSERT INTO print_history (print_type, order_no, status)
    VALUES ('kitchen', 'TRIED', 'pending'), ('kitchen', 'TOLD', 'failed')`)
  await printForgottenTickets()
  expect(jobs).toEqual([])

  db.exec(`UPDATE order_items SET kitchen_printed_at = '${ago(600)}' WHERE id = 1`)
  await printForgottenTickets()
  await printForgottenTickets()
  expect(jobs.map(({ orderData }) => orderData?.orderNo)).toEqual(['CUT', 'TRIED'])
  expect(told).toEqual([expect.stringContaining('订单 TOLD 的厨房单没有打印')])
})
