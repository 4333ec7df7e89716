/*
 * Prepares the adding, editing and deleting of restaurant tables, singly or in batches. Form input
 * and stored rows pass through the same defaults, so what is inserted and what is compared have
 * one shape. Deletion takes two steps: a read that explains what stands in the way, then a
 * statement that checks held deposits again as it runs. Writes are returned as statements for the
 * caller.
 */
import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import {
  changedColumns,
  insertInto,
  isOpenSql,
  mustChangeRow,
  noSuchRow,
  updateById,
} from '@/ui/lib/sql'
import { TableStatus } from '@/ui/lib/tableState'
import { DepositState } from './deposits'
import { HALL, type Table } from './table'

/** What the table form edits, for a stored table or a new one. */
export const tableFields = (table: Partial<Table> = { capacity: 4 }) => ({
  number: table.number ?? '',
  type: table.type || HALL,
  capacity: table.capacity ?? null,
  shape: table.shape || 'circle',
  custom_icon: table.custom_icon || null,
  color: table.color || null,
  min_consumption: table.min_consumption ?? 0,
  service_fee_enabled: table.service_fee_enabled ?? 0,
  service_fee_type: table.service_fee_type || 'fixed',
  service_fee: table.service_fee ?? 0,
  require_deposit: table.require_deposit ?? 0,
  deposit: table.deposit ?? 0,
  waiter_id: table.waiter_id || null,
  allow_reservation: table.allow_reservation ?? 1,
})

export type TableFields = ReturnType<typeof tableFields>

/** The corner in which a new table lies until it is laid out. */
export const MARGIN = 100

/**
 * The fields go through the defaults again, so an empty icon or color is stored as null and an
 * empty type as the hall type.
 */
export const addTable = (fields: TableFields): GuardedStatement =>
  insertInto('tables', { ...tableFields(fields), position_x: MARGIN, position_y: MARGIN })

/**
 * Both sides are normalised first, so a stored null type against the hall type in the form is no
 * change. With nothing changed the list is empty, which avoids an update without columns.
 */
export function editTable(table: Table, fields: TableFields): GuardedStatement[] {
  const changed = changedColumns(tableFields(table), tableFields(fields))
  return Object.keys(changed).length ? [mustChangeRow(updateById('tables', table.id, changed))] : []
}

export const readWaiters = (query: QueryRows) =>
  readRows<{ id: Id; name: string }>(
    query,
    `SELECT id, name FROM employees WHERE role IN ('服务员', '店长') AND status = 1`,
  )

export interface Batch {
  prefix: string
  start: number
  end: number
  capacity: number
}

/**
 * Both ends are included: prefix A from 8 to 11 gives A08, A09, A10, A11. Numbers above 99 keep
 * all their digits, and an end below the start gives an empty list.
 */
export const batchNumbers = ({ prefix, start, end }: Batch): string[] =>
  Array.from({ length: end - start + 1 }, (_, n) => prefix + String(start + n).padStart(2, '0'))

/**
 * Lays the tables out in rows of five, 140 apart. Index 7 falls in column 2 of row 1, at x 380 and
 * y 240.
 */
export const addBatch = (batch: Batch): GuardedStatement[] =>
  batchNumbers(batch).map((number, index) =>
    insertInto('tables', {
      number,
      type: HALL,
      capacity: batch.capacity,
      position_x: MARGIN + (index % 5) * 140,
      position_y: MARGIN + Math.floor(index / 5) * 140,
    }),
  )

/**
 * Refers to `tables.id`, so it works only inside a statement on `tables`.
 */
const hasHeldDepositSql = `EXISTS (SELECT 1 FROM table_reservations
  WHERE table_id = tables.id AND deposit_paid = ${DepositState.HELD})`

/** What keeps a table from being deleted, and how many reservations would go with it. */
export async function readTableUse(query: QueryRows, id: Id) {
  // An open order without a table can make `in_use` NULL instead of 0; the test below treats both
  // as not in use.
  const use = await readRow<Record<'in_use' | 'has_sold' | 'has_deposit' | 'reservations', number>>(
    query,
    `SELECT status = ${TableStatus.OCCUPIED}
              OR id IN (SELECT table_id FROM orders WHERE ${isOpenSql}) AS in_use,
            EXISTS (SELECT 1 FROM orders WHERE table_id = tables.id) AS has_sold,
            ${hasHeldDepositSql} AS has_deposit,
            (SELECT COUNT(*) FROM table_reservations WHERE table_id = tables.id) AS reservations
     FROM tables WHERE id = ?`,
    [id],
  )
  if (!use) throw new Error(noSuchRow)
  // The first reason that applies wins, so a table with an open order is reported as in use and
  // not as having past orders.
  const refusal = [
    use.in_use && '该桌台有进行中的订单，请先结账或转台后再删除',
    use.has_sold && '该桌台存在历史订单，为保证营业数据可追溯不能删除，可改为停用',
    use.has_deposit && '该桌台有已收押金的预订，请先退还押金',
  ].find(Boolean)
  // The count covers reservations in every state, not just those still to come.
  return { refusal: refusal || null, reservations: use.reservations }
}

/** An order placed meanwhile stops it through its key. */
export const deleteTableStatement = (id: Id): GuardedStatement => ({
  sql: `DELETE FROM tables WHERE id = ? AND NOT ${hasHeldDepositSql}`,
  params: [id],
  minChanges: 1,
  errorMessage: '桌台状态已变化，请刷新后重试',
})
