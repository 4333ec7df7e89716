/*
 * Runs, retries and removes the tasks of the print queue. A run claims the task by moving it from
 * pending to processing, sends its content to the call that fits its type, and then writes the
 * outcome to the queue and to the history. The functions give back whether they succeeded and tell
 * the user themselves.
 */
import type { Id } from '@/common/id'
import { isRecord, parseJson } from '@/common/json'
import type { PrintTaskRow } from '@/host/services/printing/records/queue'
import { fail, succeed } from '@/ui/core/actions'
import { confirmAction } from '@/ui/core/dialogs'
import { replyOf, type Outcome } from '@/ui/pages/print/requests'

const senders = new Map<
  string,
  'escposReceipt' | 'escposKitchen' | 'testEscpos' | 'sendRawCommands'
>([
  ['receipt', 'escposReceipt'],
  ['kitchen', 'escposKitchen'],
  ['test', 'testEscpos'],
  ['raw', 'sendRawCommands'],
])

/**
 * Throws for content that is not an object and for an unknown type; the caller's replyOf turns
 * both into a failed reply.
 */
async function send(task: PrintTaskRow, request: unknown): Promise<Outcome> {
  const { print_type: type, paper_size: paperSize } = task
  if (!isRecord(request)) throw new Error('任务内容格式错误')
  const sender = senders.get(type)
  if (!sender) throw new Error(`不支持的打印类型: ${type}`)
  // The printer's paper size is spread before the request, so a paperSize in the task's content
  // wins over it.
  const isTicket = type === 'receipt' || type === 'kitchen'
  // The host refuses a request that lacks something.
  return window.mensaro.print[sender]({ ...(isTicket && { paperSize }), ...request } as never)
}

/**
 * The claim names pending as the expected status. A task that was already taken, perhaps through
 * an older list, is refused here and isn't printed twice.
 */
export async function executeQueueTask(task: PrintTaskRow): Promise<boolean> {
  const { id, print_type, printer_name } = task
  const startedAt = Date.now()
  const taken = await replyOf((engine) =>
    engine.updateQueue({ id, status: 'processing', from: 'pending' }),
  )
  if (!taken.success) return fail('执行失败：', taken.error)

  const request = parseJson(task.content)
  const reply = await replyOf(() => send(task, request))
  // Null stands for success in all that follows, so a failure needs some text even if the reply
  // brings none.
  const reason = reply.success ? null : reply.error || reply.message || '打印失败'
  const duration = Date.now() - startedAt

  // What came out has come out, also when it can't be noted.
  await replyOf((engine) =>
    engine.updateQueue({ id, status: reason ? 'failed' : 'completed', errorMessage: reason }),
  )
  await replyOf((engine) =>
    engine.addHistory({
      printer_id: (isRecord(request) && (request.printerId as Id)) || task.printer_id,
      printer_name,
      print_type,
      print_mode: 'escpos',
      status: reason ? 'failed' : 'success',
      error_message: reason,
      duration,
    }),
  )
  return reason ? fail(reply.thrown ? '执行失败：' : '打印失败：', reason) : succeed('打印成功')
}

/**
 * Only a failed task goes back to pending. It is not printed here but waits for the next run.
 */
export async function retryQueueTask({ id, retry_count }: PrintTaskRow): Promise<boolean> {
  const reply = await replyOf((engine) =>
    engine.updateQueue({ id, status: 'pending', retryCount: retry_count + 1, from: 'failed' }),
  )
  return reply.success ? succeed('任务已重新加入队列') : fail('重试失败：', reply.error)
}

export async function deleteQueueTask({ id }: PrintTaskRow): Promise<boolean> {
  if (!(await confirmAction('确定要删除这个任务吗？'))) return false
  const reply = await replyOf((engine) => engine.deleteQueue({ id }))
  return reply.success ? succeed('删除成功') : fail('删除失败：', reply.error)
}

/**
 * With zero hours to keep, the age of a finished task doesn't spare it.
 */
export async function cleanFinishedTasks(): Promise<boolean> {
  if (!(await confirmAction('确定要清理所有已完成的任务吗？'))) return false
  const reply = await replyOf((engine) => engine.cleanQueue({ hoursToKeep: 0 }))
  return reply.success
    ? succeed(`已清理 ${reply.data.deleted} 个任务`)
    : fail('清理失败：', reply.error)
}
