/*
 * Runs the print history, printer status and print queue handlers against a real test database,
 * with the clock set by hand. Each test gets its own store holding two known printers. Tests write
 * through the handlers or, for bulk data and states the handlers would not produce, straight in
 * SQL, and then compare replies or raw rows. Expected ids and times depend on the fresh store and
 * on the clock that `at` sets.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { openTestStore } from '@/testing/database'
import { printHistoryHandlers as records } from './print-history'

let store: ReturnType<typeof openTestStore>

beforeEach(() => {
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  // Fakes `Date` alone. `setImmediate` has to stay real, because the long history test uses it to
  // see whether the event loop gets a turn.
  vi.useFakeTimers({ toFake: ['Date'] })
  at(2026, 3, 10, 7, 30)
  store = openTestStore()
  // Replaces whatever printers the store came with, so that ids 1 and 2 exist and 99 does not.
  store.db.exec(`DELETE FROM printers;
    INSERT INTO printers (id, name, type) VALUES (1, '前台', 'thermal'), (2, '后厨', 'kitchen')`)
})
afterEach(() => {
  store.remove()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/**
 * Takes a month counted from 1 and sets local time. Day 0 rolls back to the last day of the month
 * before: `at(2026, 3, 0)` is 28 February.
 */
const at = (year: number, month: number, day: number, hour = 12, minute = 0) =>
  vi.setSystemTime(new Date(year, month - 1, day, hour, minute))

const rows = (sql: string) => store.db.prepare(sql).all()

describe('print history', () => {
  test('pages and counts a long history like a short one, also within one second', async () => {
    // Spreads 25000 rows over 900 seconds, so many share a `created_at` and pages stay stable only
    // if `id` breaks the tie. Every third row fails, which makes 8333 failed ones.
    store.db.exec(`WITH RECURSIVE n(i) AS (VALUES (1) UNION ALL SELECT i + 1 FROM n WHERE i < 25000)
      INSERT INTO print_history (print_type, status, created_at)
      SELECT 'receipt', IIF(i % 3, 'success', 'failed'), datetime('2026-01-01', (i % 900) || ' seconds') FROM n`)
    const failed = rows(
      `SELECT * FROM print_history WHERE status = 'failed' ORDER BY created_at DESC, id DESC`,
    )
    // The last offset runs past the end: 8300 of 8333 leaves a page of 33 rows, while `total`
    // remains 8333.
    for (const offset of [0, 3000, 6500, 8300]) {
      expect(await records['print:getHistory']({ status: 'failed', offset, limit: 500 })).toEqual({
        success: true,
        data: failed.slice(offset, offset + 500),
        total: failed.length,
      })
    }
  })

  test('a copy from the first row to its end', async () => {
    const added = await records['print:addHistory']({
      printerId: 1,
      printerName: '前台',
      printType: 'kitchen',
    })
    expect(added).toEqual({ success: true, data: { id: 1 } })
    // Moves on a minute so that `completed_at` can be told from `created_at`.
    at(2026, 3, 10, 7, 31)
    await records['print:updateHistory']({
      id: 1,
      status: 'failed',
      errorMessage: '缺纸',
      duration: 60,
    })
    // The printer id is sent as text and still has to match the stored number 1. Fields that were
    // not sent come back with their defaults, such as `80mm` and one copy.
    expect(await records['print:getHistory']({ printerId: '1', status: 'failed' })).toEqual({
      success: true,
      total: 1,
      data: [
        {
          id: 1,
          printer_id: 1,
          printer_name: '前台',
          print_type: 'kitchen',
          content_type: 'order',
          order_no: null,
          table_no: null,
          status: 'failed',
          error_message: '缺纸',
          print_mode: 'html',
          paper_size: '80mm',
          copies: 1,
          duration: 60,
          created_at: '2026-03-10 07:30:00',
          completed_at: '2026-03-10 07:31:00',
        },
      ],
    })
    // An explicit `null` clears the error, whereas the duration, left out of the request, keeps
    // its 60.
    await records['print:updateHistory']({ id: 1, status: 'success', errorMessage: null })
    expect(rows('SELECT error_message, duration FROM print_history')).toEqual([
      { error_message: null, duration: 60 },
    ])
  })

  test('pages are the newest first, and the total counts every page', async () => {
    for (let minute = 0; minute < 5; minute++) {
      at(2026, 3, 10, 8, minute)
      await records['print:addHistory']({ order_no: `A${minute}` })
    }
    // Newest first is A4, A3, A2, A1, A0; skipping two and taking two gives A2 and A1.
    const page = await records['print:getHistory']({ limit: 2, offset: 2 })
    expect(page).toMatchObject({ total: 5, data: [{ order_no: 'A2' }, { order_no: 'A1' }] })
  })

  test('counts follow local days', async () => {
    // Records at local midnight on both sides of each limit: 3 March is the first day of the week
    // counted back from the 10th, 2 March falls just outside it, and day 0 belongs to February.
    const days: [day: number, status: string][] = [
      [10, 'success'],
      [10, 'failed'],
      [3, 'success'],
      [2, 'success'],
      [1, 'failed'],
      [0, 'success'],
    ]
    for (const [day, status] of days) {
      at(2026, 3, day, 0, 0)
      await records['print:addHistory']({ printer_name: day > 1 ? '前台' : '后厨', status })
    }
    at(2026, 3, 10, 23, 59)
    // The month has five records because 28 February drops out, so it is the calendar month and
    // not the last 30 days. `byPrinter` still counts the February one, giving 后厨 two.
    expect(await records['print:getHistoryStats']()).toEqual({
      success: true,
      data: {
        today: { total: 2, success: 1, failed: 1 },
        week: { total: 3, success: 2, failed: 1 },
        month: { total: 5, success: 3, failed: 2 },
        byPrinter: [
          { printer_name: '前台', total: 4, success: 3, failed: 1 },
          { printer_name: '后厨', total: 2, success: 1, failed: 1 },
        ],
      },
    })
    at(2026, 4, 1)
    // With no record today the total is 0 but the two sums are `null`, which readers of the
    // statistics must expect.
    expect(await records['print:getHistoryStats']()).toMatchObject({
      data: { today: { total: 0, success: null, failed: null } },
    })
  })

  test.each([
    [{}, 1],
    [{ daysToKeep: 29 }, 2],
    [{ daysToKeep: '' as never }, 1],
  ])('cleaning with %o', async (request, deleted) => {
    for (const day of [8, 9]) {
      at(2026, 2, day, 12, 0)
      await records['print:addHistory']({})
    }
    // Cleaning goes by the hour. Thirty days back is 8 February 14:00, so just the noon record of
    // the 8th is older; 29 days back is the 9th at 14:00, and both go. An empty string acts like
    // the default.
    at(2026, 3, 10, 14, 0)
    expect(await records['print:cleanHistory'](request)).toEqual({
      success: true,
      data: { deleted },
    })
  })
})

test('a long history is counted and cleaned whole, and a sale gets a turn meanwhile', async () => {
  // Of each five rows one has no printer name, one is 前台 and three are 后厨. All but the last ten
  // date from 2025.
  store.db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 25000)
    INSERT INTO print_history (printer_name, print_type, status, created_at)
    SELECT CASE WHEN i % 5 = 0 THEN NULL WHEN i % 5 = 1 THEN '前台' ELSE '后厨' END, 'receipt',
      IIF(i % 2, 'success', 'failed'), IIF(i > 24990, '2026-03-10', '2025-01-01') FROM n`)
  async function lettingOthersIn<Reply>(request: () => Promise<Reply>) {
    const other = vi.fn()
    // Queued before the request starts, this runs only if the request really yields to the event
    // loop; awaiting settled promises would not let it in.
    setImmediate(other)
    const reply = await request()
    expect(other).toHaveBeenCalled()
    return reply
  }
  // The 5000 rows without a printer name appear under no printer.
  expect((await lettingOthersIn(records['print:getHistoryStats'])).data?.byPrinter).toEqual([
    { printer_name: '后厨', total: 15000, success: 7500, failed: 7500 },
    { printer_name: '前台', total: 5000, success: 2500, failed: 2500 },
  ])
  expect((await lettingOthersIn(() => records['print:cleanHistory']({}))).data).toEqual({
    deleted: 24990,
  })
  expect(rows('SELECT id FROM print_history')).toHaveLength(10)
})

test('a printer is watched: errors count from the second offline report on', async () => {
  const report = records['printer:updateStatus']
  const status = async () => (await records['printer:getAllStatus']()).data?.[0]
  await report({ printerId: 2, online: false, errorMessage: '连接超时' })
  expect(await status()).toMatchObject({ name: '后厨', error_count: 0, last_error: '连接超时' })
  // The first offline report left the count at 0; this one raises it to 1.
  await report({ printerId: 2, online: false })
  // A report without `online` changes the paper status and leaves the printer offline with its
  // count unchanged.
  await report({ printerId: 2, paperStatus: 'low' })
  expect(await status()).toMatchObject({ online: 0, error_count: 1, paper_status: 'low' })
  at(2026, 3, 10, 9)
  // Coming back online resets the count and stamps `last_success` with the current time.
  await report({ printerId: 2, online: true, errorMessage: null })
  expect(await status()).toMatchObject({
    online: 1,
    error_count: 0,
    last_error: null,
    last_success: '2026-03-10 09:00:00',
  })
})

describe('print queue', () => {
  const add = (priority = 0, printer_id = 1) =>
    records['print:addToQueue']({ printer_id, print_type: 'raw', content: { priority }, priority })
  // Passes `undefined` and `null` on as they are, since the queue treats them differently.
  const ids = async (status?: string | null) =>
    (await records['print:getQueue']({ status })).data?.map(({ id }) => id)

  test('urgent tasks come first; no status means pending, null means all', async () => {
    for (const priority of [0, 5, 0]) await add(priority)
    await records['print:updateQueue']({ id: 3, status: 'processing' })
    // Task 3 is being processed and so is not pending; task 2 leads by its priority of 5.
    expect(await ids()).toEqual([2, 1])
    expect(await ids(null)).toEqual([2, 1, 3])
    // Content is stored as JSON text, and the move to `processing` is what fills `started_at`.
    expect(rows('SELECT content, started_at FROM print_queue WHERE id > 1')).toEqual([
      { content: '{"priority":5}', started_at: null },
      { content: '{"priority":0}', started_at: '2026-03-10 07:30:00' },
    ])
  })

  test('cleaning removes finished tasks only', async () => {
    for (let i = 0; i < 5; i++) await add()
    // Set past the handler, so nothing that the handler records along with a status is there. Task
    // 5 outlives both cleanings although it is completed.
    store.db.exec("UPDATE print_queue SET status = 'completed' WHERE id = 5")
    await records['print:updateQueue']({ id: 1, status: 'completed' })
    at(2026, 3, 12)
    await records['print:updateQueue']({ id: 2, status: 'failed', errorMessage: '缺纸' })
    await records['print:updateQueue']({ id: 3, status: 'processing' })
    // Tasks 1 and 2 were added at the same time, yet only 1 goes: the age runs from when a task
    // finished, and 2 has failed just now.
    expect(await records['print:cleanQueue']({})).toMatchObject({ data: { deleted: 1 } })
    // Zero hours is taken literally and not as a missing value, so the fresh failure goes too.
    expect(await records['print:cleanQueue']({ hoursToKeep: 0 })).toMatchObject({
      data: { deleted: 1 },
    })
    expect(await ids(null)).toEqual([3, 4, 5])
    await records['print:deleteQueue']({ id: 3 })
    expect(await records['print:deleteQueue']({ id: 3 })).toEqual({
      success: false,
      error: '任务不存在或已被删除',
    })
  })

  test('a task for no printer, and a request without its record, are refused', async () => {
    expect(await add(0, 99)).toMatchObject({ success: false, error: /FOREIGN KEY/ })
    // The cast sends no task at all; the handler must answer with a failure and not throw.
    expect(await records['print:addToQueue'](undefined as never)).toMatchObject({ success: false })
  })
})

test('a lost or spoiled record is made anew', async () => {
  // This record shows the difference between the two repairs: creating missing tables keeps it,
  // rebuilding discards it.
  await records['print:addHistory']({})
  store.db.exec('DROP TABLE print_queue; DROP TABLE migrations')
  // Diagnosis has to work on the damaged store, so a missing `migrations` table is reported as
  // text in the list.
  expect(await records['print:diagnoseDatabase']()).toMatchObject({
    data: { migrations: ['migrations 表不存在'], dbPath: expect.stringContaining('mensaro.db') },
  })
  expect(await records['print:forceCreateTables']()).toEqual({
    success: true,
    message: '表创建成功',
  })
  expect(rows('SELECT id FROM print_history')).toHaveLength(1)
  await records['print:rebuildDatabase']()
  expect(rows('SELECT id FROM print_history')).toEqual([])
  expect(rows('SELECT name FROM migrations')).toEqual([{ name: '005_add_print_history' }])
})
