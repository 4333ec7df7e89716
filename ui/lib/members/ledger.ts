import { formatAmount } from '@/common/money'
import { orderPayMethodLabels } from '@/ui/lib/payMethods'

/** A row of `member_transactions`. */
export interface LedgerRow {
  type: string
  /** The principal's part of the movement, and the gift money's; both are signed. */
  amount: number | null
  gift_amount: number | null
  balance: number | null
  pay_method: string | null
  /** On a meal, which is entered here however it was paid. */
  order_pay_method: string | null
  remark: string | null
  created_at: string | null
}

/** Rows from other stores keep the ids of those stores' orders: the member has to be the same. */
export const newestLedgerRowsSql = `
  SELECT t.*, o.pay_method AS order_pay_method
  FROM member_transactions t LEFT JOIN orders o
    ON t.type = 'consume' AND o.id = t.order_id AND o.member_id = t.member_id
  WHERE t.member_id = ? ORDER BY t.id DESC LIMIT 50`

export const ledgerPayMethod = ({ pay_method, order_pay_method }: LedgerRow): string =>
  pay_method || orderPayMethodLabels[order_pay_method ?? ''] || '-'

const signed = (amount: number | null) => `${(amount ?? 0) > 0 ? '+' : ''}${formatAmount(amount)}`

export function describeMovement({
  type,
  amount,
  gift_amount: gift,
}: Pick<LedgerRow, 'type' | 'amount' | 'gift_amount'>): string {
  if (!gift) return signed(amount)
  const gained = type === 'order_refund' ? '回补赠送' : '含赠送'
  const lost = type === 'consume' ? '消耗赠送' : '赠送作废'
  return `${signed(amount)}（${gift > 0 ? gained : lost} ${signed(gift)}）`
}
