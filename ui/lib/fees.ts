import type { Id } from '../../common/id'

export interface FeeRecord {
  fee_config_id: Id | null
  fee_name: string
  /** "fixed", "percentage" or "per_guest". */
  fee_type: string
  /** Yuan. */
  amount: number
  /** What the fee was computed on: the subtotal, the guests, or 0. */
  base_amount: number
  /** The configured yuan or percentage, frozen with the order. */
  config_amount: number | null
}
