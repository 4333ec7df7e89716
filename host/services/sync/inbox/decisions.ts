/*
 * Carries out the two decisions on an online order and keeps the local database and head office in
 * agreement. accept writes the local order first and then tells head office; reject tells head
 * office first and writes a local order when a partial refund leaves something to cook. After a
 * failed request head office's own copy is fetched, since a lost reply and a refusal look alike
 * here. An order that is settled leaves the inbox list.
 */
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { formatAmount, toFen } from '@/common/money'
import type { Engine } from '@/host/services/sync/engine'
import { safeNumericId, type Fields } from '@/host/services/sync/fields'
import { dataOf, postWithRetry } from '@/host/services/sync/transport'
import { fetchStoreOrder, reasonOf, type OnlineOrder } from './cloudOrders'
import {
  createLocalOrder,
  findLocalOrder,
  reconcileLocalPaidState,
  undoLocalOrder,
  type WrittenOrder,
} from './localOrder'
import { log } from './log'
import type { OnlineOrderService } from './onlineOrderService'

export interface Rejection {
  reason?: string
  /** Yuan. Less than the order's amount leaves the rest of the order to be cooked. */
  refundAmount?: number | string | null
  operatorName?: string
}

interface Decided {
  success: boolean
  message?: string
  /**
   * May also come with a failure, when the local order is kept in doubt.
   */
  localOrderId?: Id
  /** The reply was lost, but head office shows the order as accepted by this till. */
  recovered?: true
  /** The local order stays, and someone has to look. */
  unknownState?: true
  /**
   * Head office has refunded a part and accepted the rest. If localOrderFailed is set too, success
   * stays true, because that decision stands and only the local order is missing.
   */
  partialAccepted?: true
  localOrderFailed?: true
}

const failure = (message: string): Decided => ({ success: false, message })

const WORDS = { accept: '接单', reject: '拒单' }

/** Tells head office; the result is the reason if that has failed. */
async function tell(engine: Engine, decision: keyof typeof WORDS, orderNo: string, fields: Fields) {
  const { storeId, deviceId } = engine.config
  const body = { storeId: safeNumericId(storeId), orderNo, deviceId, ...fields }
  const word = WORDS[decision]
  try {
    const path = `/api/ordering/store/${decision}`
    dataOf(await postWithRetry(engine, path, body, `在线订单${word}`), `${word}失败`)
    // Callers compare with undefined and do not test for truth, so even an empty reason would
    // count as a failure.
    return undefined
  } catch (error) {
    return reasonOf(error)
  }
}

/**
 * The status is not enough, as another till may have accepted the order; without an order the
 * answer is false.
 */
const isAcceptedHere = ({ config }: Engine, order?: OnlineOrder) =>
  order?.status === 'ACCEPTED' && order.deviceId === config.deviceId

/** Whatever the failure looked like, head office may have taken the order: only it can tell. */
async function afterFailedAcceptance(
  inbox: OnlineOrderService,
  orderNo: string,
  written: WrittenOrder,
  reason: string,
): Promise<Decided> {
  const { engine } = inbox
  const localOrderId = written.id
  const order = await fetchStoreOrder(engine, orderNo)
  if (isAcceptedHere(engine, order)) {
    log.warn(`接单响应丢失但云端已接单，本地单保留: ${orderNo} -> #${localOrderId}`)
    inbox.remove(orderNo)
    return { success: true, localOrderId, recovered: true }
  }
  try {
    // Without a reply to the query the order may have been accepted, so it is not deleted. If
    // undoLocalOrder returns false, the order has been changed meanwhile and is kept as well; both
    // cases end in unknownState.
    if (order && undoLocalOrder(engine.db, written)) return failure(reason)
  } catch (error) {
    log.error('回滚本地订单失败:', error)
    return failure(reason)
  }
  const message = `接单回传结果未知（${reason}），本地订单 #${localOrderId} 已保留，请刷新待接单列表核对云端状态`
  return { ...failure(message), localOrderId, unknownState: true }
}

/** Writes the order here first, so that no order is accepted that nobody cooks. */
export async function accept(
  inbox: OnlineOrderService,
  orderNo: string,
  operatorName?: string,
): Promise<Decided> {
  const { engine } = inbox
  const { db } = engine
  const listed = inbox.find(orderNo)
  const fresh = db.open ? await fetchStoreOrder(engine, orderNo) : undefined
  // Checked again, because the database may have been closed while the query was waiting.
  if (!db.open) return failure('数据库未就绪')

  // Looked up after the query: from here to the write nothing is awaited, so two accepts at the
  // same time cannot both find nothing and write the order twice.
  let localOrderId = findLocalOrder(db, orderNo)
  let written: WrittenOrder | undefined
  if (localOrderId === null) {
    // The fetched copy goes first, since it knows of a payment made after the last poll; the
    // listed one serves when the query brought nothing.
    const order = fresh ?? listed
    if (!order) return failure('订单不在待接单列表，请刷新后重试')
    try {
      written = createLocalOrder(db, order, operatorName)
      localOrderId = written.id
    } catch (error) {
      log.error('写入本地订单失败:', error)
      return failure(`写入本地订单失败: ${messageOf(error)}`)
    }
  } else if (fresh) {
    // The order comes from an earlier try and may have been paid since. A failure here is only
    // logged and does not hold up the acceptance.
    try {
      reconcileLocalPaidState(db, orderNo, fresh)
    } catch (error) {
      log.error('支付态追平失败:', error)
    }
  }

  const reason = await tell(engine, 'accept', orderNo, { localOrderId })
  if (reason !== undefined) {
    log.error('接单回传失败:', reason)
    // Only an order written by this very call may be undone; one from an earlier try is left
    // alone.
    return written ? afterFailedAcceptance(inbox, orderNo, written, reason) : failure(reason)
  }
  log.info(`接单成功: ${orderNo} -> 本地订单 #${localOrderId}`)
  inbox.remove(orderNo)
  return { success: true, localOrderId }
}

function keepTheRest({ db }: Engine, orderNo: string, order: OnlineOrder, operatorName?: string) {
  const accepted = { success: true, partialAccepted: true } as const
  try {
    // An order that is already here under this number is used, so that it is not written twice.
    const localOrderId = findLocalOrder(db, orderNo) ?? createLocalOrder(db, order, operatorName).id
    log.info(
      `部分拒退已落本地订单: ${orderNo} -> #${localOrderId}（退 ${order.rejectRefundAmount}）`,
    )
    return { ...accepted, localOrderId }
  } catch (error) {
    log.error('部分拒退落本地订单失败（云端已接单）:', error)
    const message = `云端已接单并部分退款，但本地落单失败（${messageOf(error)}），请在收银台手工补单 ${orderNo}`
    return { ...accepted, localOrderFailed: true as const, message }
  }
}

/**
 * Without a refund amount, or with the full one, the whole order is rejected. A smaller one is a
 * partial refund: 5 out of 36.5 leaves an order over 31.5, which is written here.
 */
export async function reject(
  inbox: OnlineOrderService,
  orderNo: string,
  { reason, refundAmount: given, operatorName }: Rejection,
): Promise<Decided> {
  const { engine } = inbox
  const listed = inbox.find(orderNo)
  const total = Number(listed?.finalAmount) || 0
  // Number('') is 0 and would be refused below as too small, so an empty input is first turned
  // into no amount.
  const refundAmount = given == null || given === '' ? undefined : Number(given)
  if (refundAmount !== undefined) {
    if (!Number.isFinite(refundAmount) || refundAmount <= 0) return failure('退款金额须大于 0')
    // A total of 0 means that the order is not listed or has no usable amount, so there is no
    // limit to check against.
    if (total > 0 && refundAmount > total)
      return failure(`退款金额不能超过实付金额 ¥${formatAmount(total)}`)
  }

  const fields = { reason: reason || '门店暂时无法接单', refundAmount }
  const refusal = await tell(engine, 'reject', orderNo, fields)
  // The guest may have paid since the order was listed, and a reply may have been lost.
  const mayBePartial = refundAmount !== undefined && (!listed || refundAmount < total)
  // For an order that is not listed the total is unknown, so head office is asked whenever an
  // amount was given.
  const fresh = mayBePartial ? await fetchStoreOrder(engine, orderNo) : undefined
  // Compared in whole fen, as fractions of a yuan are not exact in binary. A different refund does
  // not confirm this request.
  const isConfirmed =
    isAcceptedHere(engine, fresh) &&
    toFen(Number(fresh?.rejectRefundAmount)) === toFen(refundAmount)
  // If head office shows exactly this refund, only the reply was lost, and the rejection counts as
  // done.
  if (refusal !== undefined && !isConfirmed) {
    log.error('拒单失败:', refusal)
    return failure(refusal)
  }
  inbox.remove(orderNo)
  // A full rejection ends here. The rest goes on if head office confirms it, or if the request
  // succeeded and the listed amount shows it to be partial although the query did not confirm it.
  if (!isConfirmed && !(mayBePartial && listed)) return { success: true }
  // The listed copy is older than the refund, so the amount is set here for the local order to
  // deduct it.
  const order = { ...(fresh ?? listed), rejectRefundAmount: refundAmount }
  return keepTheRest(engine, orderNo, order, operatorName)
}
