import { onScopeDispose } from 'vue'
import { yuanText } from '@/common/money'
import type { OnlinePayment } from '@/ui/lib/checkout/sale'
import { readUnbookedPayments, settleUnbooked } from '@/ui/lib/payments'
import { leaveToStaff } from './actions'
import { dbQuery, dbRun } from './database'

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

/** Tells of payments whose checkout has gone, as after a power cut. */
export async function tellForgottenPayments(): Promise<void> {
  await navigator.locks.request(openCheckout, { ifAvailable: true }, async (lock) => {
    if (!lock) return
    for (const { amount, ...payment } of await readUnbookedPayments(dbQuery))
      if (!told.has(payment.outTradeNo)) tellUnbooked({ amount, payment })
  })
}
