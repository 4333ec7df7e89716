import { onScopeDispose } from 'vue'
import { toFen, yuanText } from '@/common/money'
import type { OnlinePayment } from '@/ui/lib/checkout/sale'
import {
  forgetCharge,
  forgetEndedCharges,
  noteCharge,
  readUnbookedPayments,
  readUnfinishedCharges,
  settleUnbooked,
  type Charge,
} from '@/ui/lib/payments'
import { leaveToStaff } from './actions'
import { dbQuery, dbRun, dbTransaction } from './database'
import { confirmAction } from './dialogs'

type Sale = Omit<Charge, 'outTradeNo'>

const openCheckout = 'checkout'

/** Says to every window, for as long as the calling component lives, that payments may be booked yet. */
export function useOpenCheckout(): void {
  const left = new Promise<void>((resolve) => onScopeDispose(resolve))
  void navigator.locks.request(openCheckout, { mode: 'shared' }, () => left)
}

/** The sale that each payment code was charged for. */
const chargedFor = new Map<string, Sale>()

/** The charges of which a warning stands, with what to ask before a guest may have to pay again. */
const standing = new Map<string, string>()

/** Asks only where the sale may have been paid already. */
export async function mayCharge({ orderNo, amount }: Sale): Promise<boolean> {
  for (const [outTradeNo, question] of standing) {
    const charged = chargedFor.get(outTradeNo)!
    const isSame = charged.orderNo === orderNo
    // Rung up again, as after a power cut, a sale has another number.
    if (!isSame && toFen(charged.amount) !== toFen(amount)) continue
    const options = { title: '再次收款', confirm: '未扣款，再次收款', autofocus: false }
    if (!(await confirmAction(question, options))) return false
    // It was another guest's, and asked once is enough.
    if (!isSame) standing.delete(outTradeNo)
  }
  return true
}

const told = new Set<string>()

/** Once somebody has closed the warning, no later start gives it again. */
export function tellUnbooked(paid: { amount: number; payment: OnlinePayment | null }): void {
  const { platformOrderNo, outTradeNo } = paid.payment ?? {}
  const amount = yuanText(paid.amount)
  const settle = () => {
    if (!outTradeNo) return
    standing.delete(outTradeNo)
    const { sql, params } = settleUnbooked(outTradeNo)
    void dbRun(sql, params)
  }
  leaveToStaff(
    `收款未入账：已在线收款 ${amount}，平台单号：${platformOrderNo ?? outTradeNo ?? '无'}。请核实后退款，或重新结账时勿再次收款`,
    settle,
  )
  if (!outTradeNo) return
  told.add(outTradeNo)
  if (chargedFor.has(outTradeNo)) {
    standing.set(outTradeNo, `已在线收款 ${amount}，尚未入账，请先核实是否为本单`)
  }
}

/** Only once this is on record may the payment code be charged. */
export async function beginCharge({ outTradeNo, ...sale }: Charge): Promise<void> {
  const reply = await dbTransaction([noteCharge({ outTradeNo, ...sale })])
  if (!reply.success) throw new Error(reply.error)
  chargedFor.set(outTradeNo, sale)
}

export const endCharge = (outTradeNo: string): void =>
  void dbTransaction([forgetCharge(outTradeNo)])

/** What takes the warning of an unclear charge away. */
const unclear = new Map<string, () => void>()

/** Each start tells of it again, until somebody has closed the warning. */
export function tellUnclear(outTradeNo: string, warning: string): void {
  const close = leaveToStaff(warning, () => {
    standing.delete(outTradeNo)
    endCharge(outTradeNo)
  })
  unclear.set(outTradeNo, close)
  standing.set(outTradeNo, '上一次付款码收款结果不明，请先核实是否已扣款')
}

function tellUnclearCharges(charges: Charge[]) {
  for (const [outTradeNo, close] of unclear) {
    if (charges.some((charge) => charge.outTradeNo === outTradeNo)) continue
    unclear.delete(outTradeNo)
    standing.delete(outTradeNo)
    close()
  }
  for (const { outTradeNo, amount } of charges) {
    if (unclear.has(outTradeNo)) continue
    tellUnclear(
      outTradeNo,
      `付款码收款结果不明：${yuanText(amount)}，商户订单号：${outTradeNo}。请先核实是否已扣款`,
    )
  }
}

/** Tells of payments whose checkout has gone, as after a power cut. */
export async function tellForgottenPayments(): Promise<void> {
  await navigator.locks.request(openCheckout, { ifAvailable: true }, async (lock) => {
    if (!lock) return
    await dbTransaction([forgetEndedCharges])
    const paid = await readUnbookedPayments(dbQuery)
    const charges = await readUnfinishedCharges(dbQuery)
    for (const { outTradeNo, ...sale } of charges) chargedFor.set(outTradeNo, sale)
    const isPaid = (charge: Charge) =>
      paid.some(({ outTradeNo }) => outTradeNo === charge.outTradeNo)
    tellUnclearCharges(charges.filter((charge) => !isPaid(charge)))
    for (const { amount, ...payment } of paid)
      if (!told.has(payment.outTradeNo)) tellUnbooked({ amount, payment })
  })
}
