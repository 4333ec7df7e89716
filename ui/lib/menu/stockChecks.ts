/*
 * Takes a stock count from its creation through the counting of each line to completion or
 * cancellation. Apart from the readers, the functions only build guarded statements, which the
 * caller has to run in order. Changes to the count itself require it to be still pending, so two
 * windows cannot both finish it. Completion hands the counted quantities to the stock module,
 * which writes the trail and the dish rows.
 */
import type { Id } from '@/common/id'
import { roundQuantity } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { formatDate } from '@/ui/lib/format'
import { readRow, readRows } from '@/ui/lib/read'
import {
  insertInto,
  mustChangeRow,
  newestIdOf,
  noSuchRow,
  quantitySql,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'
import { stockChangeStatements, type Signature } from './stock'

export interface StockCheck {
  id: Id
  check_no: string
  status: string
  total_items: number
  checked_items: number
  diff_items: number
  operator_name: string | null
  created_at: string
}

/** Known by its count and its dish: a pull gives the lines of another till's count new ids. */
export interface CheckLine {
  check_id: Id
  dish_id: Id
  dish_name: string
  /**
   * The stock when the count was created; it does not follow later sales.
   */
  system_stock: number
  /** Null until it is counted. */
  actual_stock: number | null
  /**
   * From this moment on, bookings are added to the counted quantity on completion.
   */
  checked_at: string | null
  /** As typed; it is stored when its field is left. */
  remark: string
  /**
   * What the database holds, so that a remark typed but not yet saved can be told apart.
   */
  stored_remark: string
  is_weight: number | null
}

export const loadStockChecks = (query: QueryRows) =>
  readRows<StockCheck>(
    query,
    'SELECT * FROM stock_checks ORDER BY created_at DESC, id DESC LIMIT 50',
  )

export async function readStockCheck(query: QueryRows, checkNo: string) {
  const sql = 'SELECT * FROM stock_checks WHERE check_no = ?'
  const check = await readRow<StockCheck>(query, sql, [checkNo])
  if (!check) throw new Error(noSuchRow)
  // The LEFT JOIN keeps the line of a dish that was deleted since; its `is_weight` is then null.
  const lines = await readRows<CheckLine>(
    query,
    `SELECT i.check_id, i.dish_id, i.dish_name, i.system_stock, i.actual_stock, i.checked_at,
       COALESCE(i.remark, '') AS remark, COALESCE(i.remark, '') AS stored_remark, d.is_weight
     FROM stock_check_items i LEFT JOIN dishes d ON d.id = i.dish_id
     WHERE i.check_id = ? ORDER BY i.id`,
    [check.id],
  )
  return { check, lines }
}

/**
 * The milliseconds are padded to three digits, 7 becoming 007, so all numbers have the same
 * length.
 */
export const checkNoAt = (time: Date): string =>
  `PD${formatDate(time, 'YYYYMMDDHHmmss')}${String(time.getMilliseconds()).padStart(3, '0')}`

/**
 * A count of 0 is a count; only null means that nobody has counted yet.
 */
export const isCounted = (line: CheckLine): boolean => line.actual_stock !== null

/** 0 for a line that is not counted. */
export const differenceOf = ({ actual_stock, system_stock }: CheckLine): number =>
  roundQuantity((actual_stock ?? system_stock) - system_stock)

/** The system stock comes from the dish rows, since the page's list is as old as its last load. */
export const createCheck = (
  check_no: string,
  dishes: { id: Id; name: string }[],
  remark: string,
  by: Signature,
): GuardedStatement[] => [
  insertInto('stock_checks', {
    check_no,
    status: 'pending',
    total_items: dishes.length,
    remark: remark.trim() || null,
    ...by,
  }),
  ...dishes.map(({ id, name }) =>
    mustChangeRow(
      insertInto(
        'stock_check_items',
        {
          check_id: newestIdOf('stock_checks'),
          dish_id: id,
          dish_name: { sql: 'name' },
          system_stock: { sql: quantitySql('stock') },
          status: 'pending',
        },
        { sql: 'FROM dishes WHERE id = ?', params: [id] },
      ),
      `创建盘点明细失败：菜品「${name}」已删除`,
    ),
  ),
]

const noLongerPending = '盘点任务状态已变化（可能已完成或已取消），请刷新后确认'

/**
 * The status is part of the condition, so a count that was finished or cancelled meanwhile matches
 * no row and raises the message.
 */
const updatePending = (id: Id, row: SqlRow) =>
  mustChangeRow(
    updateRows('stock_checks', row, { sql: "id = ? AND status = 'pending'", params: [id] }),
    noLongerPending,
  )

const updateLine = ({ check_id, dish_id }: CheckLine, row: SqlRow) =>
  updateRows('stock_check_items', row, {
    sql: 'check_id = ? AND dish_id = ?',
    params: [check_id, dish_id],
  })

/**
 * Refers to the row of `stock_checks` being updated, so it works only inside such an update.
 * Counting afresh keeps the totals right when a line is counted twice.
 */
const countLines = (condition: string) => ({
  sql: `(SELECT COUNT(*) FROM stock_check_items WHERE check_id = stock_checks.id AND ${condition})`,
})

/**
 * The line is written first, since the totals are then counted from the lines. Its difference uses
 * the stored system stock: 8.5 counted against 10 gives -1.5. The pending state is checked by the
 * second statement, so both must be undone together if it fails.
 */
export const saveCount = (line: CheckLine, count: number, now: string): GuardedStatement[] => [
  mustChangeRow(
    updateLine(line, {
      actual_stock: count,
      diff_amount: { sql: 'ROUND(? - system_stock, 3)', params: [count] },
      status: 'checked',
      checked_at: now,
    }),
  ),
  updatePending(line.check_id, {
    checked_items: countLines("status = 'checked'"),
    diff_items: countLines("status = 'checked' AND diff_amount <> 0"),
  }),
]

const remarkOf = ({ remark }: CheckLine) => ({ remark: remark.trim() || null })

export const saveRemark = (line: CheckLine): GuardedStatement => {
  // The extra condition is appended to the text, which relies on `updateLine` ending with its
  // WHERE clause.
  const { sql, params } = updateLine(line, remarkOf(line))
  const isPending = "EXISTS (SELECT 1 FROM stock_checks WHERE id = check_id AND status = 'pending')"
  return mustChangeRow({ sql: `${sql} AND ${isPending}`, params }, noLongerPending)
}

/**
 * The later property replaces the general message, which would also name cancelling as a possible
 * cause.
 */
export const cancelCheck = (check: StockCheck): GuardedStatement => ({
  ...updatePending(check.id, { status: 'cancelled' }),
  errorMessage: '盘点任务状态已变化（可能已完成），请刷新后确认',
})

export function completeCheck(
  { id, check_no }: StockCheck,
  lines: CheckLine[],
  by: Signature,
): GuardedStatement[] {
  // Lines that are uncounted or agree with the system give 0 and drop out.
  const differences = lines.map(differenceOf).filter(Boolean)
  // Called only for a line with a difference, which an uncounted one never has, so the quantity is
  // not null. The new stock is the count plus later bookings: 8 counted and 1 sold since gives 7.
  const correct = ({ dish_id, dish_name, actual_stock, checked_at }: CheckLine) =>
    stockChangeStatements(
      dish_id,
      {
        kind: 'check',
        quantity: actual_stock!,
        countedAt: checked_at,
        reason: `盘点调整 (${check_no})`,
        trailError: `盘点调整留痕失败（菜品「${dish_name}」已删除？）`,
      },
      by,
    )
  // Remarks still unsaved are written along with the corrections. The total adds up sizes without
  // signs, so -1.5 and 2 make 3.5 over two lines rather than cancelling out.
  return [
    ...lines.flatMap((line) => [
      ...(line.remark === line.stored_remark ? [] : [updateLine(line, remarkOf(line))]),
      ...(differenceOf(line) ? correct(line) : []),
    ]),
    updatePending(id, {
      status: 'completed',
      diff_items: differences.length,
      diff_amount: roundQuantity(differences.reduce((sum, each) => sum + Math.abs(each), 0)),
      completed_at: by.created_at,
    }),
  ]
}
