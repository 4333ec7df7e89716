import { formatAmount } from '@/common/money'

/** A row of `member_transactions`. */
export interface LedgerRow {
  type: string
  /** The principal's part of the movement, and the gift money's; both are signed. */
  amount: number | null
  gift_amount: number | null
  balance: number | null
  pay_method: string | null
  remark: string | null
  created_at: string | null
}

export const newestLedgerRowsSql =
  'SELECT * FROM member_transactions WHERE member_id = ? ORDER BY id DESC LIMIT 50'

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
