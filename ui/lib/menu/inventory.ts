/*
 * Supplies the figures for judging a dish's stock: the list of dishes, the warning threshold and
 * what was sold lately. The stored threshold turns a row's stock into a level, and the sales turn
 * it into the days it will last. The queries keep no state, so every call reads the database
 * again. The sales period is both the span that is read and the factor for the days, so the two
 * must stay the same constant.
 */
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { DAY_MS, formatLocalDateTime } from '@/common/time'
import { readRows } from '@/ui/lib/read'
import { pick, readSettings, valuesOf } from '@/ui/lib/settings/fields'
import { systemKeys } from '@/ui/lib/settings/keys'
import { isSoldSql } from '@/ui/lib/sql'
import { stockLevel, type StockLevel } from './stock'

export interface InventoryRow {
  id: Id
  name: string
  category_name: string | null
  stock: number
  /**
   * Stays null where it was never set, which `levelOf` treats like 0: no level at all.
   */
  stock_enabled: number | null
  is_weight: number
  status: number
  unit: string | null
  price: number
  cost_price: number | null
  updated_at: string | null
}

/**
 * Managed dishes come first, and among them the lowest stock; the id settles ties, so the order is
 * stable.
 */
export const loadInventoryList = (query: QueryRows) =>
  readRows<InventoryRow>(
    query,
    `SELECT d.id, d.name, c.name AS category_name, COALESCE(d.stock, 0) AS stock, d.stock_enabled,
       d.is_weight, d.status, d.unit, d.price, d.cost_price, d.updated_at
     FROM dishes d LEFT JOIN dish_categories c ON c.id = d.category_id
     ORDER BY COALESCE(d.stock_enabled, 0) DESC, COALESCE(d.stock, 0), d.id`,
  )

const thresholdKey = pick(systemKeys, 'stock_warning_threshold')

export const DEFAULT_THRESHOLD = valuesOf(thresholdKey).stock_warning_threshold

export const readStockThreshold = async (query: QueryRows): Promise<number> =>
  (await readSettings(query, thresholdKey)).stock_warning_threshold

/** Undefined for a dish whose stock is not managed. */
export const levelOf = (dish: InventoryRow, threshold: number): StockLevel | undefined =>
  dish.stock_enabled ? stockLevel(dish.stock, threshold) : undefined

export const SALES_DAYS = 30
/**
 * Splits the thirty days into ten queries, each over a short range of order times.
 */
const DAYS_AT_ONCE = 3

/** The quantity sold in the last thirty days, by the dish's id as text. */
export async function readRecentSales(query: QueryRows, now: Date): Promise<Map<string, number>> {
  // Yields the open end for the last slice. Times are compared as text, so this date lies above
  // any current one, and an order stamped at or after `now` is still counted.
  const daysAgo = (days: number) =>
    days > 0 ? formatLocalDateTime(new Date(now.getTime() - days * DAY_MS)) : '9999-12-31'
  const sold = new Map<string, number>()
  // Each slice includes its start and excludes its end, from 30 to 27 days ago, then 27 to 24, so
  // an order on a border falls into one slice only.
  for (let days = SALES_DAYS; days > 0; days -= DAYS_AT_ONCE) {
    // CROSS JOIN makes SQLite go through the orders first and then their lines. The unary plus
    // keeps the status from being used for an index, which leaves that choice to the time range.
    const rows = await readRows<{ dish_id: Id; quantity: number }>(
      query,
      `SELECT i.dish_id, TOTAL(i.quantity) AS quantity
       FROM orders o CROSS JOIN order_items i ON i.order_id = o.id
       WHERE o.order_time >= ? AND o.order_time < ?
         AND +o.${isSoldSql}
         AND COALESCE(i.is_gift, 0) = 0 AND COALESCE(i.is_returned, 0) = 0
       GROUP BY i.dish_id`,
      [daysAgo(days), daysAgo(days - DAYS_AT_ONCE)],
    )
    // A dish sold in several slices has a row from each, so the quantities are added up.
    for (const { dish_id, quantity } of rows)
      sold.set(String(dish_id), (sold.get(String(dish_id)) ?? 0) + quantity)
  }
  return sold
}

/** With a tolerance: sums of weights are a hair off, and 30 days must not come out as 29. */
export const supportDays = (stock: number, sold: number): number =>
  Math.floor((stock * SALES_DAYS) / sold + 1e-9)
