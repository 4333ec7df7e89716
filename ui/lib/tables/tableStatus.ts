import type { Id } from '@/common/id'
import type { GuardedStatement, SqlParams } from '@/common/sql'
import { isOpenSql } from '@/ui/lib/sql'
import { expectsGuestsSql, isActiveReservationSql, TableStatus } from '@/ui/lib/tableState'

const { FREE, OCCUPIED, RESERVED, DISABLED } = TableStatus

const setStatus = (
  id: Id,
  from: number[],
  to: number,
  errorMessage?: string,
): GuardedStatement => ({
  sql: `UPDATE tables SET status = ${to} WHERE id = ? AND status IN (${from})`,
  params: [id],
  ...(errorMessage && { minChanges: 1, errorMessage }),
})

export const tableChangedMessage = '桌台状态已变化，请刷新后重试'

export const releaseTableStatement = (id: Id) =>
  setStatus(id, [OCCUPIED], FREE, tableChangedMessage)

export const markTableOccupiedStatement = (id: Id) =>
  setStatus(id, [FREE, OCCUPIED, RESERVED], OCCUPIED)

const takenMessage = '桌台已被占用或状态已变化，请刷新后重试'

const occupyUnlessExpecting = (id: Id, from: number[], now: string): GuardedStatement => {
  const { sql, ...guard } = setStatus(id, from, OCCUPIED, takenMessage)
  return {
    ...guard,
    sql: `${sql} AND (status = ${OCCUPIED} OR NOT ${expectsGuestsSql})`,
    params: [id, now],
  }
}

export const occupyFreeTableStatement = (id: Id, now: string) =>
  occupyUnlessExpecting(id, [FREE, RESERVED], now)

/** A table where others sit takes more dishes. */
export const occupyUnreservedTableStatement = (id: Id, now: string) =>
  occupyUnlessExpecting(id, [FREE, OCCUPIED, RESERVED], now)

export const reserveTableStatement = (id: Id) => setStatus(id, [FREE], RESERVED)

export const seatReservationStatement = (id: Id) =>
  setStatus(id, [FREE, RESERVED], OCCUPIED, '桌台状态已变化（可能已被占用），请刷新后重试')

/** Whoever booked it, for whatever day, would stand before a closed table. */
export function disableTableStatement(id: Id): GuardedStatement {
  const inUse = '桌台正在使用中，请先结账或转台后再停用'
  const { sql, ...guard } = setStatus(id, [FREE, RESERVED], DISABLED, inUse)
  const booked = `SELECT table_id FROM table_reservations WHERE ${isActiveReservationSql}`
  return { ...guard, sql: `${sql} AND id NOT IN (${booked})` }
}

export const enableTableStatement = (id: Id) => setStatus(id, [DISABLED], FREE, tableChangedMessage)

const tablesWithOpenOrders = `SELECT table_id FROM orders WHERE ${isOpenSql} AND table_id IS NOT NULL`

/**
 * Frees the table that an order leaves for another (`movingTo`) or for good, unless other guests
 * still have an open order there.
 */
export const releaseTableOfOrder = (
  orderNo: string,
  movingTo: Id | null = null,
): GuardedStatement => ({
  sql: `UPDATE tables SET status = ${FREE}
        WHERE id = (SELECT table_id FROM orders WHERE order_no = ?) AND id IS NOT ?
          AND status = ${OCCUPIED} AND id NOT IN (${tablesWithOpenOrders} AND order_no <> ?)`,
  params: [orderNo, movingTo, orderNo],
})

/** Like `releaseTableStatement`, but a table on which an order is still open stays occupied. */
export const releaseUnusedTableStatement = (id: Id): GuardedStatement => ({
  ...releaseTableStatement(id),
  sql: `UPDATE tables SET status = id IN (${tablesWithOpenOrders}) WHERE id = ? AND status = ${OCCUPIED}`,
})

type RunStatement = (
  sql: string,
  params?: SqlParams,
) => Promise<{ success: boolean; data?: { changes: number } }>

/** Brings the tables in line with the open orders; disabled ones are left alone. */
export async function reconcileTableStatuses(
  run: RunStatement,
): Promise<{ released: number; occupied: number }> {
  const released = await run(
    `UPDATE tables SET status = ${FREE}
     WHERE status = ${OCCUPIED} AND id NOT IN (${tablesWithOpenOrders})`,
  )
  const occupied = await run(
    `UPDATE tables SET status = ${OCCUPIED}
     WHERE status IN (${FREE}, ${RESERVED}) AND id IN (${tablesWithOpenOrders})`,
  )
  return { released: released.data?.changes ?? 0, occupied: occupied.data?.changes ?? 0 }
}
