import { sameId, type Id } from '@/common/id'
import { readList } from '@/common/json'
import { roundQuantity } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import type { StockSettings } from '@/ui/lib/settings/cashierSettings'
import { isInSaleWindow } from './saleWindows'
import { lacksSpecsSql } from './specs'

export interface Dish {
  id: Id
  name: string
  price: number
  image?: string | null
  category_id?: Id | null
  /** 1 on sale, 0 sold out. */
  status: number
  /** JSON list of tag names. */
  tags?: string | null
  /** JSON list of date groups with their daily windows. */
  time_limit?: string | null
  stock?: number | null
  stock_enabled?: number | null
  is_weight?: number | null
  unit?: string | null
  /** "multi" when the dish has specification groups. */
  spec_mode?: string | null
  lacks_specs?: number
  created_at?: string | null
}

/** The till's dishes, also those that are sold out; those taken off the menu have another status. */
export async function readDishesOnSale(query: QueryRows): Promise<Dish[]> {
  const [dishes, lacking] = await Promise.all([
    readRows<Dish>(
      query,
      `SELECT id, name, price, image, category_id, status, tags, time_limit, stock, stock_enabled,
         is_weight, unit, spec_mode, created_at
       FROM dishes WHERE status IN (0, 1) ORDER BY sort DESC, id`,
    ),
    // The menu stands without it: a dish with sizes reads them again before it is sold.
    readRows<Dish>(query, `SELECT id FROM dishes WHERE ${lacksSpecsSql}`).catch(() => []),
  ])
  const ids = new Set(lacking.map(({ id }) => id))
  return dishes.map((dish) => (ids.has(dish.id) ? { ...dish, lacks_specs: 1 } : dish))
}

/** A dish with the columns that only the back office reads. */
export interface DishRow extends Dish {
  cost_price: number | null
  detail_images: string | null
  barcode: string | null
  description: string | null
  sort: number | null
  server_id?: Id | null
}

/** From head office, or from another till of the store; a dish made here keeps an id of its own. */
export const hasComeDown = ({ id, server_id }: Pick<DishRow, 'id' | 'server_id'>): boolean =>
  sameId(id, server_id)

export interface Combo {
  id: Id
  name: string
  price: number
  image?: string | null
  status: number
  allow_marketing?: number | null
}

export const dishTags = (dish: Pick<Dish, 'tags'>): string[] => readList(dish.tags).map(String)

export const detailImages = (dish: { detail_images?: string | null }): string[] =>
  readList(dish.detail_images).filter(Boolean).map(String)

const managesStock = (dish: Dish, stock: StockSettings) => stock.enabled && !!dish.stock_enabled

const isOutOfStock = (dish: Dish, stock: StockSettings): boolean =>
  managesStock(dish, stock) && Number(dish.stock ?? 0) <= 0

export const isLowStock = (dish: Dish, stock: StockSettings): boolean =>
  managesStock(dish, stock) &&
  !isOutOfStock(dish, stock) &&
  Number(dish.stock) <= stock.stock_warning_threshold

interface DishState {
  badge: string
  /** Dimmed cards refuse a click with their reason. */
  dimmed: boolean
}

export function dishState(dish: Dish, stock: StockSettings, now = new Date()): DishState {
  if (!dish.status) return { badge: '已沽清', dimmed: true }
  if (dish.lacks_specs) return { badge: '规格未录入', dimmed: true }
  if (!isInSaleWindow(dish, now)) return { badge: '非售卖时段', dimmed: true }
  if (!isOutOfStock(dish, stock)) return { badge: '', dimmed: false }
  const forbidden = stock.stock_shortage_action === 'forbid'
  return { badge: forbidden ? '库存不足' : '库存紧张', dimmed: forbidden }
}

interface StockAnswer {
  refused?: string
  warning?: string
}

/** Whether more of the dish may go into a cart that holds these lines. */
export function checkStock(
  dish: Dish,
  cart: { id: Id; quantity: number }[],
  stock: StockSettings,
  // A dish is weighed after it was ordered.
  more = dish.is_weight ? 0.001 : 1,
): StockAnswer {
  if (!managesStock(dish, stock)) return {}
  const unit = dish.is_weight ? dish.unit || 'kg' : '份'
  const left = Number(dish.stock ?? 0)
  const ordered = roundQuantity(
    cart.filter(({ id }) => sameId(id, dish.id)).reduce((sum, line) => sum + line.quantity, 0),
  )
  if (stock.stock_shortage_action === 'forbid' && roundQuantity(left - ordered) < more) {
    return {
      refused:
        ordered > 0
          ? `库存仅剩 ${left}${unit}，购物车已点 ${ordered}${unit}`
          : '该菜品库存不足，无法点餐',
    }
  }
  if (isOutOfStock(dish, stock)) return { warning: '该菜品库存不足，请注意' }
  if (isLowStock(dish, stock)) return { warning: `该菜品库存仅剩 ${left}${unit}` }
  return {}
}

export type DishSort = 'default' | 'price_asc' | 'price_desc' | 'sales' | 'newest'

/** Sorts a copy; dishes that compare equal keep their order. */
export function sortDishes(dishes: Dish[], sort: DishSort, sold: ReadonlyMap<string, number>) {
  const price = (dish: Dish) => Number(dish.price) || 0
  const count = (dish: Dish) => sold.get(String(dish.id)) ?? 0
  const created = (dish: Dish) => dish.created_at ?? ''
  switch (sort) {
    case 'price_asc':
      return dishes.toSorted((a, b) => price(a) - price(b))
    case 'price_desc':
      return dishes.toSorted((a, b) => price(b) - price(a))
    case 'sales':
      return dishes.toSorted((a, b) => count(b) - count(a))
    case 'newest':
      return dishes.toSorted((a, b) =>
        created(a) < created(b) ? 1 : created(a) > created(b) ? -1 : 0,
      )
    default:
      return dishes
  }
}
