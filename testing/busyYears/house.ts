/*
 * Writes what must be there before the first sale and gives back the ids that later rows refer to.
 * The caller's books do the inserting; they are returned together with the staff, dishes, printers
 * and coupon, so that later writers need this one object. All draws come from one seeded sequence:
 * adding or moving one changes the rows drawn after it.
 */
import type { Id } from '@/common/id'
import { toYuan } from '@/common/money'
import type { Connection } from '@/host/db/connection'
import { pad, type Books } from './books'

export const DISHES = 1000
/** The first dishes are those whose stock is counted. */
export const STOCKED_DISHES = 300
export const TABLES = 100
/** The last orders, one on each of the first tables. */
export const OPEN_ORDERS = 20

const cashierRights = [
  ...['menu_dashboard', 'menu_cashier', 'menu_orders', 'menu_members', 'menu_tables'],
  ...['add_dish', 'table_checkout'],
]

/** What the store has from its first day: staff, menu, tables, printers and a coupon. */
export function openHouse(db: Connection, books: Books, password: string) {
  const { firstDay, local, pick, upTo } = books
  // The first day lies before today, so the books mark these rows as synced, except printers,
  // which get no sync columns.
  const add = (table: string, row: Parameters<Books['add']>[2]) => books.add(table, firstDay, row)

  // The manager has to stay at index 0, where `bookMovement` takes its employee.
  const staff = Array.from({ length: 6 }, (_, n) => {
    const name = n ? `收银${n}` : '店长'
    const id = add('employees', {
      username: n ? `cashier${n}` : 'manager',
      password,
      name,
      role: n ? '收银员' : '店长',
      permissions: JSON.stringify(n ? cashierRights : ['all']),
    })
    return { id, name }
  })

  // The store must already hold categories: from an empty list `pick` gives undefined, and reading
  // its id throws.
  const categories = db.prepare('SELECT id FROM dish_categories ORDER BY id').all<{ id: Id }>()
  const dishes = Array.from({ length: DISHES }, (_, n) => {
    const cooking = pick(['红烧', '清蒸', '干锅', '香煎', '凉拌'])
    const name = `${cooking}${pick(['牛肉', '鲈鱼', '茄子', '排骨', '豆腐'])}${n + 1}`
    // Whole yuan from 6 to 75, in fen: a draw of 20 gives 2,500.
    const fen = 500 + upTo(70) * 100
    const category = pick(categories).id
    const id = add('dishes', {
      name,
      category_id: category,
      price: toYuan(fen),
      cost_price: toYuan(fen * 0.4),
      stock_enabled: Number(n < STOCKED_DISHES),
      stock: 500,
      created_at: local(firstDay),
      updated_at: local(firstDay),
    })
    return { id, name, fen, category }
  })

  // Fourteen to a row, 100 apart: table 15 lies at x 100, y 100.
  for (let id = 1; id <= TABLES; id++) {
    add('tables', {
      id,
      number: `A${pad(id, 3)}`,
      type: id > 90 ? '包间' : '散台',
      capacity: 4,
      status: Number(id <= OPEN_ORDERS),
      position_x: (id % 14) * 100,
      position_y: Math.floor(id / 14) * 100,
    })
  }

  // Switched off, so that no sale looks for a device.
  const printers = Object.entries({ cashier: '前台', kitchen: '后厨' }).map(([type, name]) => ({
    id: add('printers', { name, type, status: 0 }),
    name,
  }))

  const coupon = add('coupons', {
    name: '五元券',
    type: 'cash',
    condition_amount: 0,
    discount_value: 5,
    valid_days: 30,
  })

  return { ...books, staff, dishes, printers, coupon }
}

export type House = ReturnType<typeof openHouse>
