import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import type { CartLine } from './cartLine'
import { isHeldSql } from './kitchenRecord'

/** A row of `orders` that is still open, with its table's number. */
export interface OpenOrder {
  id: Id
  order_no: string
  status: string
  /** Once, and maybe held since. */
  was_placed?: number
  table_id: Id | null
  table_number?: string | null
  member_id: Id | null
  employee_id?: Id | null
  /** The number that is called when the order is ready. */
  customer_no?: string | null
  guest_count: number | null
  /** Fraction. */
  discount_rate: number | null
  original_amount: number
  discount_amount: number | null
  wipe_zero_amount: number | null
  service_fee: number | null
  final_amount: number
  /** Of an order that isn't paid yet, only that it is free. */
  pay_method?: string | null
  remark: string | null
  order_time: string | null
  created_at: string
  updated_at: string | null
}

/** Orders from the online inbox carry their channel in front of the remark. */
export const isOnlineOrder = ({ remark }: Partial<Pick<OpenOrder, 'remark'>>): boolean =>
  !!remark?.startsWith('[在线')

/** Whether the dishes of an open order were ordered, and not only held. */
export const isPlaced = (order: Pick<OpenOrder, 'status' | 'was_placed'> | undefined): boolean =>
  order?.status === 'confirmed' || order?.was_placed === 1

/** An open order that was given away, as it is: dishes that join it are paid for, and end that. */
export const isFreeOrder = ({ pay_method }: { pay_method?: string | null }): boolean =>
  pay_method === 'free'

/** A row of `order_items` with the unit of its dish. */
export interface StoredLine extends Omit<CartLine, 'id' | 'name' | 'image' | 'spec_text'> {
  id: Id
  order_no: string
  dish_id: Id | null
  dish_name: string
  spec_name: string | null
  subtotal: number | null
  status: number | null
  is_returned: number | null
  kitchen_printed_at?: string | null
  /** What the checkout took from the stock for it, and what refunds have put back. */
  stock_deducted?: number
  stock_restored?: number
  /**
   * Yuan that the guest paid for it at the sale, which alone writes it; whole fen until a part
   * leaves the line with its exact share.
   */
  paid_amount?: number | null
}

export const isUnreturned = (line: StoredLine): boolean =>
  line.status !== 2 && line.is_returned !== 1

/** Returned lines too. By id, since `created_at` is UTC in some rows and local in others. */
export const readOrderLines = (query: QueryRows, orderNo: string) =>
  readRows<StoredLine>(
    query,
    `SELECT oi.*, d.is_weight, d.unit, ${isHeldSql} AS is_held
     FROM order_items oi LEFT JOIN dishes d ON d.id = oi.dish_id
     WHERE oi.order_no = ? ORDER BY oi.id`,
    [orderNo],
  )
