/*
 * Loads the dishes for the back office list, filters them, sums up their stock and works out new
 * prices. Filters and figures work on the loaded rows without another query. Both judge "out of
 * stock" by the same function, but each has its own idea of "low". Prices are changed in fen and
 * come back in yuan.
 */
import type { Id } from '@/common/id'
import { roundTo, toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { searchByPinyin } from '@/ui/lib/pinyin'
import { readRows } from '@/ui/lib/read'
import type { DishRow } from './dishes'
import { stockLevel } from './stock'

/** The list has a fixed limit; the stock page follows the store's setting. */
export const lowStockThreshold = 10

export const loadDishList = (query: QueryRows, categoryId?: Id) =>
  readRows<DishRow>(
    query,
    `SELECT * FROM dishes ${categoryId === undefined ? '' : 'WHERE category_id = ?'}
     ORDER BY sort DESC, id DESC`,
    categoryId === undefined ? [] : [categoryId],
  )

/**
 * Without stock keeping this gives the falsy flag itself, which equals none of the levels, so such
 * a dish matches neither "in-stock" nor "low-stock".
 */
const levelOf = (dish: DishRow) =>
  dish.stock_enabled && stockLevel(dish.stock ?? 0, lowStockThreshold)

/**
 * A dish with status 0 counts as out of stock whatever its stock. One that still has plenty is
 * therefore found under "in-stock" as well.
 */
const stockFilters = {
  'in-stock': (dish: DishRow) => levelOf(dish) === 'normal',
  'low-stock': (dish: DishRow) => levelOf(dish) === 'low',
  'out-of-stock': (dish: DishRow) => dish.status === 0 || levelOf(dish) === 'out',
}

export type StockFilter = keyof typeof stockFilters

export interface DishFilter {
  status: 'all' | 0 | 1
  stock: 'all' | StockFilter
  /** 0 is no bound. */
  minPrice: number | null
  maxPrice: number | null
}

/**
 * Makes a new object for each call, so a caller that changes its filter doesn't alter another's.
 */
export const noFilter = (): DishFilter => ({
  status: 'all',
  stock: 'all',
  minPrice: null,
  maxPrice: null,
})

/**
 * Both price bounds together count as one filter, so the result is at most 3.
 */
export const countFilters = ({ status, stock, minPrice, maxPrice }: DishFilter): number =>
  [status !== 'all', stock !== 'all', minPrice || maxPrice].filter(Boolean).length

export const filterDishes = (
  dishes: DishRow[],
  keyword: string,
  { status, stock, minPrice, maxPrice }: DishFilter,
): DishRow[] =>
  searchByPinyin(dishes, keyword, 'name').filter(
    (dish) =>
      (status === 'all' || dish.status === status) &&
      (!minPrice || dish.price >= minPrice) &&
      (!maxPrice || dish.price <= maxPrice) &&
      (stock === 'all' || stockFilters[stock](dish)),
  )

export function stockFigures(dishes: DishRow[]) {
  // Only managed dishes enter the low count and the average, and an empty stock counts as 0 there.
  const stocks = dishes.filter((dish) => dish.stock_enabled).map((dish) => dish.stock ?? 0)
  const sum = stocks.reduce((total, stock) => total + stock, 0)
  return {
    total: dishes.length,
    onSale: dishes.filter(({ status }) => status === 1).length,
    // The card says "<10", so it leaves out the 10 that the filter lists.
    low: stocks.filter((stock) => stock > 0 && stock < lowStockThreshold).length,
    out: dishes.filter(stockFilters['out-of-stock']).length,
    average: stocks.length ? roundTo(sum / stocks.length, 1) : 0,
  }
}

/**
 * Takes the old price in fen, and the value in yuan or percent depending on the change. Whole fen
 * keep 0.1 + 0.2 at exactly 0.3, and a decrease stops at 0. Percentages are rounded to the fen:
 * 995 plus 10 % is 1094.5, which gives 1095.
 */
const priceChangesFen = {
  fixed: (_: number, yuan: number) => toFen(yuan),
  increase: (fen: number, yuan: number) => fen + toFen(yuan),
  decrease: (fen: number, yuan: number) => Math.max(0, fen - toFen(yuan)),
  percent_up: (fen: number, percent: number) => Math.round((fen * (100 + percent)) / 100),
  percent_down: (fen: number, percent: number) => Math.round((fen * (100 - percent)) / 100),
}

export type PriceChange = keyof typeof priceChangesFen

export const changedPrice = (price: number, change: PriceChange, value: number): number =>
  toYuan(priceChangesFen[change](toFen(price), value))
