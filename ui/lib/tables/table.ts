import type { Id } from '@/common/id'
import { yuanText } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { isRoom, type CartTable } from '@/ui/lib/orders/cartTable'
import { readRows } from '@/ui/lib/read'
import { TableStatus, tableStatusSql } from '@/ui/lib/tableState'

/** The whole row. */
export interface Table extends Required<CartTable> {
  require_deposit: number | null
  deposit: number | null
  waiter_id: Id | null
  allow_reservation: number | null
  shape: string | null
  color: string | null
  /** A path of the image store. */
  custom_icon: string | null
  position_x: number | null
  position_y: number | null
  width: number | null
  height: number | null
  rotation: number | null
  created_at: string | null
}

export const HALL = '散台'

/** As a list of choices names it. */
export const describeTable = ({ number, type, capacity }: CartTable): string =>
  `${number} - ${type || HALL} (${capacity}人)`

/** What a room's guests still have to order, in words; empty where they have spent enough. */
export function missingSpendNotice(table: CartTable, due: number): string {
  const least = Number(table.min_consumption) || 0
  return isRoom(table) && due < least ? `未达最低消费 ¥${least}，还需 ${yuanText(least - due)}` : ''
}

/** With the status that they have now. */
export const readTables = (query: QueryRows) =>
  readRows<Table>(query, `SELECT *, ${tableStatusSql} AS status FROM tables ORDER BY number`, [
    localNow(),
  ])

/** At a time when nobody else is due there. */
export const isReservable = ({ status, allow_reservation }: Table): boolean =>
  allow_reservation === 1 &&
  status !== TableStatus.DISABLED &&
  Object.values<number>(TableStatus).includes(status)
