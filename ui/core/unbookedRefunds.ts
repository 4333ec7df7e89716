import { fenText } from '@/common/money'
import { forgetUnfinished, noteUnfinished, readUnfinished } from '@/ui/lib/unfinishedWork'
import { leaveToStaff } from './actions'
import { dbQuery, dbRun, dbTransaction } from './database'

const underWay = 'refund'

/** Says to every window, for as long as this goes on, that the refund may be booked yet. */
export const whileRefunding = <Outcome>(refund: () => Promise<Outcome>): Promise<Outcome> =>
  navigator.locks.request(underWay, { mode: 'shared' }, refund)

/**
 * Only once this is on record may the relay be asked to pay back. What it returns forgets it, for a
 * relay that refuses; an earlier try may have been paid all the same, and stays on record.
 */
export async function beginRefund(refundNo: string, orderNo: string, fen: number) {
  const sum = fenText(fen)
  const warning = `退款未入账：订单 ${orderNo} 的 ${sum} 可能已退给顾客。请在订单管理中对该订单再退 ${sum}，顾客不会重复收到`
  const { sql, params } = noteUnfinished('refund', refundNo, warning)
  const reply = await dbRun(sql, params)
  if (!reply.success) throw new Error(reply.error)
  return () => {
    if (reply.data.changes) forget(refundNo)
  }
}

const forget = (refundNo: string) => void dbTransaction([forgetUnfinished('refund', refundNo)])

/** What takes the warning of a refund away. */
const told = new Map<string, () => void>()

const forgetBooked = {
  sql: `DELETE FROM unfinished_work WHERE kind = 'refund'
          AND EXISTS (SELECT 1 FROM payment_transactions WHERE transaction_no = key)`,
}

/** Tells of refunds that the relay may have made and nobody has booked, as after a power cut. */
export async function tellUnbookedRefunds(): Promise<void> {
  await navigator.locks.request(underWay, { ifAvailable: true }, async (lock) => {
    await dbTransaction([forgetBooked])
    const refunds = await readUnfinished(dbQuery, 'refund')
    for (const [refundNo, close] of told) {
      if (refunds.some(({ key }) => key === refundNo)) continue
      told.delete(refundNo)
      close()
    }
    if (!lock) return
    for (const { key, note } of refunds) {
      if (told.has(key)) continue
      const settle = () => void (told.delete(key), forget(key))
      told.set(key, leaveToStaff(note!, settle))
    }
  })
}
