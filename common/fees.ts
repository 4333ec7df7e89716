import { roundTo } from './money'

/** The additional fees in force, in their order. */
export const feeConfigsSql = `
  SELECT id AS fee_config_id, name AS fee_name, fee_type, amount AS config_amount, apply_to
  FROM additional_fee_configs WHERE enabled = 1 ORDER BY sort, id`

export const feeApplies = ({ apply_to }: { apply_to: unknown }, orderType: string): boolean =>
  apply_to === 'all' || apply_to === orderType

/** What a rate comes to in yuan, not yet rounded, and what it was computed on. */
export function feeOf(
  feeType: unknown,
  configured: number,
  subtotal: number,
  peopleCount: number,
): [amount: number, base: number] {
  if (feeType === 'fixed') return [configured, 0]
  if (feeType === 'percentage') return [(subtotal * configured) / 100, roundTo(subtotal)]
  if (feeType === 'per_guest') return [configured * peopleCount, peopleCount]
  return [0, 0]
}
