import type { Id } from '@/common/id'

/** Flags come as 0 or 1 from the database and as booleans from the page. */
export type Flag = 0 | 1 | boolean

/** A line on its way into an order, from the cashier or from a table. */
export interface CartLine {
  /** The dish; 0 for a temporary one. */
  id: Id
  name: string
  image: string
  /** Yuan for one unit, specification included, before the line discount. */
  price: number
  /** Up to three places for weighed dishes. */
  quantity: number
  is_gift: Flag
  is_temp: Flag
  /** Tenths: 10 is the full price, and so is a missing value. */
  discount_rate?: number | null
  remark: string
  spec_text: string | null
  /** JSON: dish lines hold {group id: [item ids]}, combo lines a list of the chosen items. */
  spec_selections: string | null
  category_id: Id | null
  is_weight: 0 | 1
  unit: string
  combo_id: Id | null
  /** Shared by all lines of one added combo. */
  combo_group_id: string | null
  combo_name: string | null
  /** 0 keeps the line out of promotions and of the order discount. */
  combo_allow_marketing: 0 | 1 | null
  /** The full-gift activity that added this line. */
  full_gift_activity_id: Id | null
  /** The six below stand only on lines of an order that was taken back. */
  order_item_id?: Id
  /** What the order has of it, however much is left in the cart. */
  ordered_quantity?: number
  serving_status?: number
  kitchen_printed?: number
  /** It was only held, though its order counts as placed. */
  is_held?: number
  /** How it lay in its free order, before dishes joined that are paid for. */
  as_free?: Pick<CartLine, 'is_gift' | 'full_gift_activity_id'>
}

/** What makes a gift of a dish whose free order is joined by dishes that are paid for. */
export const givenAway = { is_gift: 1, full_gift_activity_id: null } as const

export const hasCombo = (lines: { combo_id?: Id | null }[]): boolean =>
  lines.some((line) => line.combo_id != null)
