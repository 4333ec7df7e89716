/*
 * Checks the queue actions against a test store, with the host's own handlers for updating the
 * queue and adding history, and mocks in place of the calls that print. The tests therefore see
 * the real changes of status in the tables, while the mocks show what would have been sent.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { printHistoryHandlers as records } from '@/host/ipc/print-history'
import { getQueue } from '@/host/services/printing/records/queue'
import { openTestStore } from '@/testing/database'
import { told } from '@/testing/messages'
import { executeQueueTask, retryQueueTask } from './queueActions'

// Messages are collected in told instead of being shown.
vi.mock('element-plus', () => import('@/testing/messages'))

let store: ReturnType<typeof openTestStore>
const sendRawCommands = vi.fn()
const escposReceipt = vi.fn(async () => ({ success: true }))

beforeEach(() => {
  store = openTestStore()
  store.db.exec(`INSERT INTO printers (id, name, paper_size) VALUES (1, '前台', '58mm')`)
  sendRawCommands.mockReset().mockResolvedValue({ success: true })
  const print = {
    sendRawCommands,
    escposReceipt,
    updateQueue: records['print:updateQueue'],
    addHistory: records['print:addHistory'],
  }
  vi.stubGlobal('window', { mensaro: { print } })
})
afterEach(() => store.remove())

/**
 * Reads the row afresh. It takes the first one, which is enough because a test queues a single
 * task.
 */
const task = () => getQueue(store.db, { status: null })[0]
const history = () =>
  store.db.prepare('SELECT printer_name, status, error_message FROM print_history').all()

function queue(type: string, content: string) {
  store.db
    .prepare('INSERT INTO print_queue (printer_id, print_type, content) VALUES (1, ?, ?)')
    .run(type, content)
  return task()
}

test('a task prints once, from however old a list it is run or retried', async () => {
  const listed = queue('raw', '{"commands":[27,64]}')
  // Both runs start from the same row, which still says pending, so only the check in the store
  // can stop the second.
  await Promise.all([executeQueueTask(listed), executeQueueTask(listed)])
  // The row is completed by now, so a retry that expects failed must leave it alone and
  // retry_count stays 0.
  await retryQueueTask(listed)
  await executeQueueTask(listed)

  expect(sendRawCommands.mock.calls).toEqual([[{ commands: [27, 64] }]])
  expect(task()).toMatchObject({ status: 'completed', retry_count: 0 })
  expect(history()).toEqual([{ printer_name: '前台', status: 'success', error_message: null }])
})

test("a receipt is laid out for its printer's paper", async () => {
  await executeQueueTask(queue('receipt', '{"orderData":{}}'))
  expect(escposReceipt).toHaveBeenCalledWith({ orderData: {}, paperSize: '58mm' })
})

test.each([
  ['raw', '{}', '打印失败：', '缺纸'],
  ['raw', '{', '执行失败：', '任务内容格式错误'],
  ['label', '{}', '执行失败：', '不支持的打印类型: label'],
])(
  'a task %s %s that fails is noted with its reason, and can be tried again',
  async (type, content, failure, reason) => {
    // Only the raw task with {} gets as far as this mock; the other two fail before anything is
    // sent.
    sendRawCommands.mockResolvedValue({ success: false, error: '缺纸' })
    await executeQueueTask(queue(type, content))
    expect(told).toEqual([failure + reason])
    expect(task()).toMatchObject({ status: 'failed', error_message: reason })
    expect(history()).toMatchObject([{ status: 'failed', error_message: reason }])

    // The row is read again here, and its retry_count of 0 becomes 1.
    await retryQueueTask(task())
    expect(task()).toMatchObject({ status: 'pending', retry_count: 1 })
  },
)
