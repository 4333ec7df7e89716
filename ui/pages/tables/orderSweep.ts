import { yuanText } from '@/common/money'
import { formatLocalDateTime, getTodayLocalDate, localNow } from '@/common/time'
import { leaveToStaff } from '@/ui/core/actions'
import { dbQuery, dbRun, dbTransaction } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { bringNotice } from '@/ui/core/printing/kitchenNotices'
import { inReservations } from '@/ui/core/staff/permissions'
import { onUnlessFalse, readSettings, text } from '@/ui/lib/settings/fields'
import { storeSetting } from '@/ui/lib/settings/storeSetting'
import { insertLogEntry } from '@/ui/lib/staff/operationLogRow'
import { clearStaleOrder, readStaleOrders, type StaleOrder } from '@/ui/lib/tables/staleOrders'

const log = createLogger('OrderCleanup')

const sweepKeys = { cleanup_confirmed_orders: onUnlessFalse, order_cleanup_last_sweep_date: text() }

const NAMED = 10

const describe = ({ table_number, order_no, final_amount, deposit }: StaleOrder) => {
  const table = table_number ? `桌台 ${table_number} ` : ''
  const held = deposit ? `，押金 ${yuanText(deposit)} ${inReservations('退还')}` : ''
  return `${table}订单 ${order_no}（${yuanText(final_amount)}${held}）`
}

/** Whoever has the table map open when it runs by itself has nothing to do with it. */
function record(order: StaleOrder, done: string): void {
  const { table_number, final_amount, employee_name } = order
  const table = table_number ? `桌台 ${table_number}` : '无桌台'
  const content = `${done}：${table}，金额 ${yuanText(final_amount)}，下单人 ${employee_name ?? '未知'}`
  const entry = { module: '订单管理', action: '超期清理', content }
  const { sql, params } = insertLogEntry(
    { ...entry, operator: '系统', employeeId: null },
    localNow(),
  )
  void dbRun(sql, params)
}

async function sweepOrder(order: StaleOrder) {
  if (order.is_paid) return 'skippedPaid'
  if (order.is_recent) return 'spared'
  const orderNo = order.order_no
  const reply = await dbTransaction(clearStaleOrder(order, localNow()))
  if (!reply.success) {
    log.warn(`[超期清理] 订单 ${orderNo} 处理失败:`, reply.error)
    return 'failed'
  }

  if (order.is_empty_arrival) {
    record(
      order,
      `删除预订到店空挂单 ${orderNo}（预订 #${order.reservation_id}，预订状态请人工核查）`,
    )
    return 'reservationDeleted'
  }
  if (order.status === 'pending') {
    record(order, `取消超期挂单 ${orderNo}（下单 ${order.order_time}，无支付流水）`)
    return 'pendingCancelled'
  }
  record(order, `作废超期确认单 ${orderNo}（已打作废厨房通知单）`)
  // The summary is all that the staff need of it.
  void bringNotice({
    title: '作废通知',
    lines: [
      `订单 ${orderNo} 为隔日未结账订单，已自动作废`,
      '如有已打印的厨房单请作废，相关菜品无需再出',
    ],
    orderNo,
  })
  return 'confirmedCancelled'
}

type SweepResult = Record<Awaited<ReturnType<typeof sweepOrder>>, number>

export const hasCleared = (result: SweepResult | null): boolean =>
  !!result && result.reservationDeleted + result.pendingCancelled + result.confirmedCancelled > 0

async function sweepStaleOrders(clearsPlaced: boolean): Promise<SweepResult> {
  const result = {
    skippedPaid: 0,
    spared: 0,
    reservationDeleted: 0,
    pendingCancelled: 0,
    confirmedCancelled: 0,
    failed: 0,
  }
  const cancelled: string[] = []
  try {
    const asStarted = formatLocalDateTime(new Date(await window.mensaro.clockAsStarted()))
    for (const order of await readStaleOrders(dbQuery, localNow(), asStarted)) {
      if (!clearsPlaced && order.status === 'confirmed' && !order.is_paid) continue
      const outcome = await sweepOrder(order)
      result[outcome]++
      const isNamed = outcome === 'pendingCancelled' || outcome === 'confirmedCancelled'
      if (isNamed || (outcome === 'reservationDeleted' && order.deposit)) {
        cancelled.push(describe(order))
      }
    }
  } catch (error) {
    log.error('[超期清理] 巡检失败:', error)
  }
  if (cancelled.length) {
    const rest = cancelled.length > NAMED ? ` 等 ${cancelled.length} 单` : ''
    const named = cancelled.slice(0, NAMED).join('、')
    leaveToStaff(`已自动取消往日未结账的订单：${named}${rest}`)
  }
  if (hasCleared(result)) log.debug('[超期清理] 完成:', result)
  return result
}

/**
 * Clears the unpaid orders of earlier days, once a day; null when that was done, or failed. It is
 * not done while guests of last night may still be there, nor by a clock that makes today's guests
 * those of last night.
 */
export async function runDailyOrderSweep(): Promise<SweepResult | null> {
  try {
    const today = getTodayLocalDate()
    const stored = await readSettings(dbQuery, sweepKeys)
    if (stored.order_cleanup_last_sweep_date === today) return null
    const result = await sweepStaleOrders(stored.cleanup_confirmed_orders)
    if (result.spared) return result
    const { sql, params } = storeSetting('order_cleanup_last_sweep_date', today, {}, localNow())
    await dbRun(sql, params)
    return result
  } catch (error) {
    log.error('[超期清理] 每日首扫失败:', error)
    return null
  }
}
