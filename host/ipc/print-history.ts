/*
 * Exposes the print history, the print queue, printer status and table repair as channels. Each
 * handler passes its request to a record function together with the database connection, and
 * `answerFromStore` turns the outcome into a reply. The handlers hold no state and do no checking
 * of their own; that is left to the record functions.
 */
import type { Id } from '@/common/id'
import { getDb } from '@/host/db'
import type { Connection } from '@/host/db/connection'
import {
  addHistory,
  cleanHistory,
  getHistory,
  getHistoryStats,
  updateHistory,
  type HistoryFilter,
  type HistoryUpdate,
  type NewPrintHistory,
} from '@/host/services/printing/records/history'
import {
  getAllStatus,
  updateStatus,
  type StatusReport,
} from '@/host/services/printing/records/printerStatus'
import {
  addToQueue,
  cleanQueue,
  deleteQueue,
  getQueue,
  updateQueue,
  type NewPrintTask,
  type QueueFilter,
  type TaskUpdate,
} from '@/host/services/printing/records/queue'
import {
  diagnoseDatabase,
  forceCreateTables,
  rebuildDatabase,
} from '@/host/services/printing/records/tables'
import { answer } from './answer'

/**
 * Calls `getDb()` inside the async work, so a throw there is answered like any other failure and
 * each request uses the connection of that moment. The result is spread after `success`, so its
 * fields land beside the flag: `{ data: { id: 1 } }` becomes `{ success: true, data: { id: 1 } }`.
 */
const answerFromStore = <T extends object>(
  failureLabel: string,
  work: (db: Connection) => T | Promise<T>,
) => answer(failureLabel, async () => ({ success: true as const, ...(await work(getDb())) }))

/**
 * Entries that wrap their result in `data` do so because it would otherwise be spread into the
 * reply. `getHistory` is not wrapped, as it already returns `data` and `total` side by side.
 */
export const printHistoryHandlers = {
  'print:addHistory': (record: NewPrintHistory) =>
    answerFromStore('添加打印历史失败', (db) => ({ data: addHistory(db, record) })),
  'print:addToQueue': (task: NewPrintTask) =>
    answerFromStore('添加打印队列失败', (db) => ({ data: addToQueue(db, task) })),
  'print:cleanHistory': (request: { daysToKeep?: number }) =>
    answerFromStore('清理打印历史失败', async (db) => ({ data: await cleanHistory(db, request) })),
  'print:cleanQueue': (request: { hoursToKeep?: number }) =>
    answerFromStore('清理打印队列失败', (db) => ({ data: cleanQueue(db, request) })),
  'print:deleteQueue': (request: { id: Id }) =>
    answerFromStore('删除打印队列任务失败', (db) => ({ data: deleteQueue(db, request) })),
  'print:diagnoseDatabase': () =>
    answerFromStore('[打印管理] 诊断数据库失败', (db) => ({ data: diagnoseDatabase(db) })),
  'print:forceCreateTables': () => answerFromStore('[打印管理] 强制创建表失败', forceCreateTables),
  'print:getHistory': (request: HistoryFilter) =>
    answerFromStore('获取打印历史失败', (db) => getHistory(db, request)),
  'print:getHistoryStats': () =>
    answerFromStore('获取打印统计失败', async (db) => ({ data: await getHistoryStats(db) })),
  'print:getQueue': (request: QueueFilter) =>
    answerFromStore('获取打印队列失败', (db) => ({ data: getQueue(db, request) })),
  'print:rebuildDatabase': () => answerFromStore('[打印管理] 重建数据库失败', rebuildDatabase),
  'print:updateHistory': (request: HistoryUpdate) =>
    answerFromStore('更新打印历史失败', (db) => updateHistory(db, request)),
  'print:updateQueue': (request: TaskUpdate) =>
    answerFromStore('更新打印队列失败', (db) => updateQueue(db, request)),
  'printer:getAllStatus': () =>
    answerFromStore('获取打印机状态失败', (db) => ({ data: getAllStatus(db) })),
  'printer:updateStatus': (report: StatusReport) =>
    answerFromStore('更新打印机状态失败', (db) => updateStatus(db, report)),
}
