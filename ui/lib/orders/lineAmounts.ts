import { toFen } from '@/common/money'

/** Whole numbers throughout, so that a half fen goes up here and in the database alike. */
export const thousandths = (fen: number, factor: number) => Math.floor((fen * factor + 500) / 1000)

/** A line's amount before its discount, as `order_items.subtotal` holds it. */
export const lineSubtotalFen = ({
  subtotal,
  price,
  quantity,
}: {
  price: number
  quantity: number
  /** Yuan; without it price × quantity. */
  subtotal?: number | null
}): number =>
  subtotal == null ? thousandths(toFen(price), Math.round(quantity * 1000)) : toFen(subtotal)
