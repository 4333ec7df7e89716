import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { readRows } from '@/ui/lib/read'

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
}

export const TableStatus = { FREE: 0, OCCUPIED: 1, RESERVED: 2, DISABLED: 3 } as const

export const HALL = '散台'

/** As a list of choices names it. */
export const describeTable = ({ number, type, capacity }: CartTable): string =>
  `${number} - ${type || HALL} (${capacity}人)`

export const readTables = (query: QueryRows) =>
  readRows<Table>(query, 'SELECT * FROM tables ORDER BY number')

/** Those where guests can be seated at some time. */
export const readUsableTables = (query: QueryRows) =>
  readRows<Table>(
    query,
    `SELECT * FROM tables WHERE status <> ${TableStatus.DISABLED} ORDER BY number`,
  )

/** A reserved table takes further reservations, at other times. */
export const isReservable = ({ status, allow_reservation }: Table): boolean =>
  allow_reservation === 1 && (status === TableStatus.FREE || status === TableStatus.RESERVED)
