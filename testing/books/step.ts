import type { Dish } from '@/ui/lib/menu/dishes'
import type { OpenOrder, StoredLine } from '@/ui/lib/orders/openOrder'
import type { LinePart } from '@/ui/lib/tables/tableOrders'
import type { Dice, Store } from './store'

/** A dialog that is filled in. It may stand open while other windows change what it shows. */
export interface Dialog {
  /** Whether the page told of success. */
  confirm(): Promise<boolean>
  /** Notes the money that changes hands after a success. */
  settle?(): void
}

/** Reads what its page reads and chooses among what that offers; nothing where it offers nothing. */
export type Step = (store: Store) => Promise<Dialog | undefined>

/** Few orders have a deposit, and much can go wrong with one. */
export function favourDeposits<Order extends OpenOrder>({ dice, rows }: Store, orders: Order[]) {
  const withDeposit = rows(
    `SELECT o.id FROM orders o JOIN table_reservations r ON r.id = o.reservation_id
     WHERE r.deposit_paid IN (1, 2)`,
  )
  const favoured = orders.filter((order) => withDeposit.some(({ id }) => id === order.id))
  return favoured.length && dice.chance(0.6) ? favoured : orders
}

export const anyDish = ({ dice, rows }: Store) => dice.pick(rows<Dish>('SELECT * FROM dishes'))

export const anyQuantity = (dice: Dice, { is_weight }: Dish) =>
  is_weight ? dice.between(200, 2500) / 1000 : dice.between(1, 3)

export function anyPart(dice: Dice, line: StoredLine): LinePart {
  const units = line.is_weight ? 1000 : 1
  const most = Math.round(line.quantity * units)
  return { line, quantity: (dice.chance(0.5) ? most : dice.between(1, most)) / units }
}

/** At least one, and often all there is. */
export function anyParts(dice: Dice, lines: StoredLine[]): LinePart[] {
  if (dice.chance(0.25)) return lines.map((line) => ({ line, quantity: line.quantity }))
  const sure = dice.pick(lines)
  return lines
    .filter((line) => line === sure || dice.chance(0.3))
    .map((line) => anyPart(dice, line))
}
