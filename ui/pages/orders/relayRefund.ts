import { ElMessage } from 'element-plus'
import { toFen, toYuan } from '@/common/money'
import { fail, leaveToStaff, refuse } from '@/ui/core/actions'
import { dbQuery, dbRun } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import { beginRefund } from '@/ui/core/unbookedRefunds'
import { ensureUnchanged, type PreparedRefund } from '@/ui/lib/refunds/orderRefund'

const log = createLogger('Refund')

/** What the relay has taken on; "manual" leaves the refund to a person on the platform. */
type RelayOutcome = { paidFen: number; status: string } | 'manual' | 'refused'

function accepted(
  { status, refundAmount }: { status?: string; refundAmount?: number },
  fen: number,
) {
  ElMessage.success(
    status === 'processing'
      ? '退款申请已受理（渠道处理中），款项将原路返回'
      : '退款申请已提交，款项将原路返回',
  )
  return {
    paidFen: toFen(refundAmount) > 0 ? toFen(refundAmount) : fen,
    status: status || 'success',
  }
}

function byHand(trouble: string): RelayOutcome {
  refuse(`${trouble}，请在支付平台手动处理退款后再确认`)
  return 'manual'
}

/** The request may have arrived although its answer did not. */
async function lookUp({ refundNo, payment }: PreparedRefund, fen: number): Promise<RelayOutcome> {
  const found = await window.mensaro.payment.queryRefund({ refundNo })
  if (found.success && ['success', 'processing'].includes(found.status)) {
    ElMessage.success('退款申请已由网关受理（网络恢复后确认），款项将原路返回')
    return accepted(found, fen)
  }
  const isUnknown =
    !found.success && found.code !== 'OFFLINE' && found.error.includes('退款单不存在')
  // A sale against the store's own QR picture never passed the relay.
  if (isUnknown || !payment.outTradeNo) return byHand('支付网关不可用')
  fail(
    '退款状态无法确认：',
    '网关可能已受理退款。为避免重复退款，请待网络恢复后在"在线支付"页核实后再操作',
  )
  return 'refused'
}

/** Asks the relay to pay back, and tells what came of it. */
export async function refundThroughRelay(
  prepared: PreparedRefund,
  fen: number,
  reason: string,
): Promise<RelayOutcome> {
  const { order, refundNo, payment } = prepared
  await ensureUnchanged(dbQuery, order)
  const forget = await beginRefund(refundNo, order.order_no, fen)
  const answer = await window.mensaro.payment.refund({
    payMethod: order.pay_method!,
    orderNo: payment.outTradeNo ?? order.order_no,
    refundNo,
    totalAmount: payment.amount,
    refundAmount: toYuan(fen),
    reason: reason || '用户申请退款',
  })
  if (answer.success) return accepted(answer, fen)
  if (answer.code === 'OFFLINE') {
    const outcome = await lookUp(prepared, fen)
    // A gateway that is switched off has asked nobody to pay.
    if (outcome === 'manual' || answer.error === '在线支付网关未启用') forget()
    return outcome
  }
  forget()
  if (/No key|未配置|签名/.test(answer.error)) return byHand('支付网关配置异常')
  fail('在线退款失败：', answer.error || '请联系支付平台')
  return 'refused'
}

/** Whether the channel has decided, and the books know of it. */
async function settle(refundNo: string): Promise<boolean> {
  const found = await window.mensaro.payment.queryRefund({ refundNo })
  if (!found.success) throw new Error(found.error)
  if (found.status !== 'success' && found.status !== 'failed') return false
  const noted = await dbRun(
    `UPDATE payment_transactions SET status = ? WHERE status = 'processing' AND refund_no = ?`,
    [found.status, refundNo],
  )
  if (!noted.success) throw new Error(noted.error)
  if (found.status === 'failed') {
    // It comes when nobody is waiting for it, so it stays until somebody has read it.
    leaveToStaff(`退款 ${refundNo} 渠道处理失败，请在商户平台核实后人工处理`)
  }
  return true
}

/** Follows a refund that is still being processed for five minutes, on whatever page. */
export async function pollRefundStatus(refundNo: string): Promise<void> {
  for (let round = 0; round < 30; round++) {
    await new Promise((resolve) => setTimeout(resolve, 10_000))
    try {
      if (await settle(refundNo)) return
    } catch (error) {
      log.warn(`查询退款 ${refundNo} 失败:`, error)
    }
  }
  log.warn(`退款 ${refundNo} 仍在处理中，已停止查询`)
}
