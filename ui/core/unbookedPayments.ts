import { onScopeDispose } from 'vue'
import { yuanText } from '@/common/money'
import type { OnlinePayment } from '@/ui/lib/checkout/sale'
import {
  forgetAnsweredCharges,
  forgetCharge,
  noteCharge,
  readUnbookedPayments,
  readUnfinishedCharges,
  settleUnbooked,
  type Charge,
} from '@/ui/lib/payments'
import { leaveToStaff } from './actions'
import { dbQuery, dbRun, dbTransaction } from './database'

const openCheckout = 'checkout'

/** Says to every window, for as long as the calling component lives, that payments may be booked yet. */
export function useOpenCheckout(): void {
  const left = new Promise<void>((resolve) => onScopeDispose(resolve))
  void navigator.locks.request(openCheckout, { mode: 'shared' }, () => left)
}

const told = new Set<string>()

/** Once somebody has closed the warning, no later start gives it again. */
export function tellUnbooked(paid: { amount: number; payment: OnlinePayment | null }): void {
  const { platformOrderNo, outTradeNo } = paid.payment ?? {}
  if (outTradeNo) told.add(outTradeNo)
  const settle = () => {
    if (!outTradeNo) return
    const { sql, params } = settleUnbooked(outTradeNo)
    void dbRun(sql, params)
  }
  leaveToStaff(
    `收款未入账：已在线收款 ${yuanText(paid.amount)}，平台单号：${platformOrderNo ?? outTradeNo ?? '无'}。请核实后退款，或重新结账时勿再次收款`,
    settle,
  )
}

/** Only once this is on record may the payment code be charged. */
export async function beginCharge(charge: Charge): Promise<void> {
  const reply = await dbTransaction([noteCharge(charge)])
  if (!reply.success) throw new Error(reply.error)
}

export const endCharge = (outTradeNo: string): void =>
  void dbTransaction([forgetCharge(outTradeNo)])

const unclear = new Map<string, { orderNo: string; close: () => void }>()

/** Whether a payment code of this order has been charged, and nobody knows with what outcome. */
export const hasUnclearCharge = (orderNo: string): boolean =>
  [...unclear.values()].some((charge) => charge.orderNo === orderNo)

/** Each start tells of it again, until somebody has closed the warning. */
export function tellUnclear({ outTradeNo, orderNo }: Charge, warning: string): void {
  const close = leaveToStaff(warning, () => endCharge(outTradeNo))
  unclear.set(outTradeNo, { orderNo, close })
}

async function tellUnclearCharges() {
  await dbTransaction([forgetAnsweredCharges])
  const charges = await readUnfinishedCharges(dbQuery)
  for (const [outTradeNo, { close }] of unclear) {
    if (charges.some((charge) => charge.outTradeNo === outTradeNo)) continue
    unclear.delete(outTradeNo)
    close()
  }
  for (const charge of charges) {
    const { outTradeNo, amount } = charge
    if (unclear.has(outTradeNo)) continue
    tellUnclear(
      charge,
      `付款码收款结果不明：${yuanText(amount)}，商户订单号：${outTradeNo}。请先核实是否已扣款`,
    )
  }
}

/** Tells of payments whose checkout has gone, as after a power cut. */
export async function tellForgottenPayments(): Promise<void> {
  await navigator.locks.request(openCheckout, { ifAvailable: true }, async (lock) => {
    if (!lock) return
    for (const { amount, ...payment } of await readUnbookedPayments(dbQuery))
      if (!told.has(payment.outTradeNo)) tellUnbooked({ amount, payment })
    await tellUnclearCharges()
  })
}
