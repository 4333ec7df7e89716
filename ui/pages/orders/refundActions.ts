import { fenText, toYuan } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { localNow } from '@/common/time'
import { fail, failWithError, leaveToStaff, refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbTransaction, isRefusal } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { callOffParts } from '@/ui/core/printing/kitchenNotices'
import { readKnownDishes } from '@/ui/core/printing/kitchenTickets'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { addLog } from '@/ui/core/staff/operationLog'
import { canReverseCheckout } from '@/ui/core/staff/permissions'
import { signature } from '@/ui/core/staff/signature'
import { announceTables } from '@/ui/core/tableChanges'
import { whileRefunding } from '@/ui/core/unbookedRefunds'
import type { Signature } from '@/ui/lib/menu/stock'
import { readOrderRow, type StoredOrder } from '@/ui/lib/orders/orderList'
import { formatPayMethod, isOnlinePayMethod, type OfflinePayMethod } from '@/ui/lib/payMethods'
import {
  isPaid,
  planDishRefund,
  quoteDishRefund,
  type DishRefund,
} from '@/ui/lib/refunds/dishRefund'
import { lacksAccount } from '@/ui/lib/refunds/member'
import {
  buildRefundStatements,
  completes,
  payoutAsNamed,
  planPayout,
  prepareRefund,
  readAppliedDeposit,
  reasonSuffix,
  refuseExcess,
  totalFen,
  type AppliedDeposit,
  type OrderRefund,
  type PreparedRefund,
} from '@/ui/lib/refunds/orderRefund'
import { isPaidOnline, isReversed, type Reversal } from '@/ui/lib/refunds/refundRows'
import { valueFen } from '@/ui/lib/tables/tableOrders'
import { depositAdvice } from './labels'
import { pollRefundStatus, refundThroughRelay } from './relayRefund'

const module = '订单管理'

function warnOfGoneDishes(names: string[]) {
  if (names.length) leaveToStaff(`菜品「${names.join('」「')}」已不存在，库存未回填`)
}

/** Answers why not. A lost answer, told as a failure, would have the money handed over twice. */
async function book(statements: GuardedStatement[], reversal: Reversal): Promise<string | null> {
  const reply = await dbTransaction(statements)
  if (reply.success) return null
  const isLost = !isRefusal(reply.error, statements)
  return isLost && (await isReversed(dbQuery, reversal).catch(() => false)) ? null : reply.error
}

export interface RefundSubject {
  order: StoredOrder
  deposit?: AppliedDeposit
}

/** The order as it is stored now; `reload` is called where the list turns out to be old. */
export async function readRefundSubject(
  orderNo: string,
  reload: () => unknown,
): Promise<RefundSubject | false> {
  if (!canReverseCheckout()) return fail('', '您没有反结账权限，请联系店长或老板')
  try {
    const order = await readOrderRow(dbQuery, orderNo)
    if (order && order.status !== 'refunded') {
      return { order, deposit: await readAppliedDeposit(dbQuery, order) }
    }
    reload()
    return order ? refuse('该订单已退款') : fail('', '订单不存在或已被删除')
  } catch (error) {
    return failWithError('读取订单失败：', error)
  }
}

function paidBackText(method: string | null, fen: number, paidByHand = false): string | false {
  const amount = fenText(fen)
  if (fen <= 0) return false
  if (paidByHand) return `请确保已在支付平台完成 ${amount} 的退款操作`
  if (isOnlinePayMethod(method)) return `${amount} 将原路返回`
  const texts: Record<OfflinePayMethod, string> = {
    cash: `请确保已退还现金 ${amount}`,
    card: `请确保已通过POS机完成 ${amount} 的退款操作`,
    balance: `${amount} 已退回会员账户`,
  }
  return texts[method as OfflinePayMethod] ?? false
}

function tellRefund(
  { order, deposit, account, restock }: PreparedRefund,
  refund: OrderRefund,
  by: Signature,
  paidByHand: boolean,
) {
  const { paidFen, depositFen, reason } = refund
  const method = formatPayMethod(order.pay_method)
  void addLog({
    module,
    action: '反结账',
    content: `订单 ${order.order_no} 退款 ¥${toYuan(totalFen(refund))}（${method}）${reasonSuffix(reason)}`,
    operator: by.operator_name,
    employeeId: by.operator_id,
  })
  // Whoever has just confirmed this cash must not hand it over once more.
  const isHandedOver = !paidFen && deposit?.pay_method === 'cash'
  const ofDeposit =
    deposit &&
    depositFen > 0 &&
    (isHandedOver ? paidBackText('cash', depositFen) : depositAdvice(deposit, depositFen))
  const sentence = (...parts: unknown[]) => [...parts, ofDeposit].filter(Boolean).join('，')
  if (paidFen > 0 && lacksAccount(order, account)) {
    leaveToStaff(
      sentence(`退款已记录，但会员档案已不存在，${fenText(paidFen)} 未能退回余额，请人工处理`),
    )
  } else {
    succeed(sentence('退款成功', paidBackText(order.pay_method, paidFen, paidByHand)))
  }
  if (completes(order, refund)) warnOfGoneDishes(restock.goneDishes)
}

interface RefundRequest {
  fen: number
  reason: string
  /** Somebody has paid an online order back on the platform. */
  paidByHand: boolean
}

async function refundOrder(
  order: StoredOrder,
  { fen, reason, paidByHand }: RefundRequest,
): Promise<'booked' | 'manual' | 'refused'> {
  // By the time that the relay answers, somebody else may be signed in.
  const asked = signature()
  try {
    const prepared = await prepareRefund(dbQuery, order)
    let refund = { ...planPayout(order, fen, prepared.deposit), reason, status: 'success' }
    const refusal = refuseExcess(order, refund.paidFen, prepared.deposit)
    if (refusal) {
      refuse(refusal)
      return 'refused'
    }
    if (isPaidOnline(order) && !paidByHand && refund.paidFen > 0) {
      const outcome = await refundThroughRelay(prepared, refund.paidFen, reason)
      if (typeof outcome === 'string') return outcome
      refund = { ...payoutAsNamed(refund, outcome.paidFen), reason, status: outcome.status }
    }

    const by = { ...asked, created_at: localNow() }
    const failure = await book(buildRefundStatements(prepared, refund, by), { order, by })
    if (failure !== null) {
      fail('退款落库失败：', failure)
      return 'refused'
    }
    announceTables()
    tellRefund(prepared, refund, by, paidByHand)
    if (refund.status === 'processing') void pollRefundStatus(prepared.refundNo)
    return 'booked'
  } catch (error) {
    failWithError('退款操作失败：', error)
    return 'refused'
  }
}

/** The relay pays first and the books follow; "manual" asks for the refund on the platform. */
export const submitOrderRefund = (...refund: Parameters<typeof refundOrder>) =>
  whileRefunding(() => refundOrder(...refund))

/** `reload` also follows a refused write, which often means that the lines on screen are old. */
export async function submitOrderDishRefund(
  dishRefund: DishRefund,
  reload: () => unknown,
): Promise<boolean> {
  const { order, parts } = dishRefund
  const question = [
    `确定要退 ${parts.length} 个菜品吗？`,
    `菜品金额：${fenText(valueFen(parts))}（实退按折扣后应收差额计算）`,
  ]
  try {
    if (isPaid(order)) {
      const { refundFen, lostPoints, refusal } = await quoteDishRefund(dbQuery, dishRefund)
      if (refusal) return refuse(refusal)
      question.push(`实退（${formatPayMethod(order.pay_method)}）：${fenText(refundFen)}`)
      if (lostPoints) {
        question.push(`抵扣的 ${lostPoints} 积分不随退菜退还；需要退还的，请取消并改用「退款」`)
      }
    }
    const options = { title: '确认退菜', confirm: '确认' }
    if (!(await confirmAction(question.join('\n'), options))) return false

    const by = signature()
    const plan = await planDishRefund(dbQuery, dishRefund, by)
    const known = await readKnownDishes(order.order_no)
    const failure = await book(plan.statements, { order, by })
    reload()
    // No table has changed, but a warning may still name the dishes.
    if (isPaid(order)) void tellMissedTickets().catch(console.error)
    else announceTables()
    if (failure !== null) return fail('退菜失败：', failure)

    void callOffParts(order.order_no, known, plan.calledOff, '订单页退菜')
    const amount = fenText(plan.refundFen)
    const names = parts.map(
      ({ line, quantity }) => line.dish_name + (quantity < line.quantity ? `×${quantity}` : ''),
    )
    const content = `订单 ${order.order_no} 退菜：${names.join('、')}，退款 ${amount}`
    const paidBack =
      isPaid(order) && !plan.isUnpaid && paidBackText(order.pay_method, plan.refundFen)
    const done = ['退菜成功', paidBack].filter(Boolean).join('，')
    succeed(done, { module, action: '退菜', content })
    if (plan.isUnpaid) leaveToStaff(`会员档案已不存在，余额退款 ${amount} 未能回补，请人工处理`)
    warnOfGoneDishes(plan.goneDishes)
    return true
  } catch (error) {
    return failWithError('退菜操作失败：', error)
  }
}
