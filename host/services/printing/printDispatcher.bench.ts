/*
 * Measures the time from the call of dispatchPrintJob until a receipt's last byte has reached a
 * fake network printer. The expected byte count is worked out once from the same order, and a
 * hundred printers are started and stored in a migrated database before the first run. The runs
 * take these printers in turn and leave their dispatch promises in a shared list. The cleanup
 * awaits that list before it closes the printers and the database.
 */
import { afterAll, bench, vi } from 'vitest'
import { migratedDatabase } from '@/testing/database'
import { startFakePrinter } from '@/testing/fakes/printer'
import { receiptTicket } from './escpos/documents'
import { dispatchPrintJob } from './printDispatcher'
import type { OrderData } from './printJob'

vi.spyOn(console, 'debug').mockImplementation(() => {})

const orderData: OrderData = {
  orderNo: 'A0012',
  orderTime: '2026-01-05 08:03:09',
  items: Array.from({ length: 20 }, (_, index) => ({
    dish_name: `红烧牛肉面 ${index}`,
    quantity: 2,
    subtotal: 56,
    remark: '少辣，不要葱',
  })),
  originalAmount: 1120,
  finalAmount: 1120,
}
const size = receiptTicket(orderData).bytes().length

const db = migratedDatabase()
// A printer is held for a moment after its last byte, so each receipt goes to another one.
const printers = await Promise.all(Array.from({ length: 100 }, () => startFakePrinter()))
const ids = printers.map(
  ({ config }) =>
    db
      .prepare(
        `INSERT INTO printers (name, type, print_mode, connection_type, escpos_config)
         VALUES ('前台', 'thermal', 'escpos', 'ethernet', ?)`,
      )
      .run(JSON.stringify(config)).lastInsertRowid,
)
const jobs: Promise<unknown>[] = []
afterAll(async () => {
  await Promise.all(jobs)
  await Promise.all(printers.map((printer) => printer.close()))
  db.close()
})

let next = 0

bench(
  'a receipt from its dispatch to its last byte at a network printer (goal: under 50 ms)',
  async () => {
    // Ten warm-up and 90 measured iterations match the 100 printers, so the index goes from 0 to
    // 99 before it wraps.
    const index = next++ % printers.length
    const printer = printers[index]!
    printer.jobs.length = 0
    // The promise is kept rather than awaited, so the measured time ends with the last byte and
    // not with the dispatcher's answer.
    jobs.push(dispatchPrintJob(db, { printerId: ids[index]!, printType: 'receipt', orderData }))
    await printer.received(size)
  },
  { time: 0, iterations: 90, warmupTime: 0, warmupIterations: 10 },
)
