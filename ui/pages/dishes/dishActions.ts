import type { GuardedStatement } from '@/common/sql'
import { localNow } from '@/common/time'
import { act, fail, refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbRun } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { exportDishes } from '@/ui/core/spreadsheets'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { signature } from '@/ui/core/staff/signature'
import { actOnce, type Attempt } from '@/ui/core/writeOnce'
import type { DishRow } from '@/ui/lib/menu/dishes'
import { changedPrice, type PriceChange } from '@/ui/lib/menu/dishList'
import type { Adjustment } from '@/ui/lib/menu/stock'
import { stockBooking } from '@/ui/lib/menu/stockTrail'
import { readRow } from '@/ui/lib/read'
import { marksFor, mustChangeRow, noSuchRow, updateById, updateRows } from '@/ui/lib/sql'

export const logged = entriesOf('菜品管理')

const NAMED_IN_LOG = 10

export const firstNames = (dishes: DishRow[]) =>
  dishes
    .slice(0, NAMED_IN_LOG)
    .map(({ name }) => name)
    .join('、')

/** Runs one statement over several dishes and answers how many it changed; none is a failure. */
export async function changeDishes({ sql, params }: GuardedStatement, failure: string) {
  const reply = await dbRun(sql, params)
  if (reply.success && reply.data.changes) return reply.data.changes
  return fail(failure, reply.success ? noSuchRow : reply.error)
}

const saleWord = (status: number) => (status ? '上架' : '沽清')

export function toggleDishSaleStatus({ id, name, status: before }: DishRow) {
  const status = before === 1 ? 0 : 1
  const word = saleWord(status)
  return act({
    right: 'dish_edit',
    question: { text: `确认${word}该菜品？` },
    write: () => updateById('dishes', id, { status, updated_at: localNow() }),
    failure: `${word}失败：`,
    success: `${word}成功`,
    log: logged(word, `${word}菜品「${name}」`),
  })
}

export async function batchSetSaleStatus(dishes: DishRow[], status: 0 | 1): Promise<boolean> {
  const word = saleWord(status)
  const title = `批量${word}`
  if (!(await checkPermission('dish_edit'))) return false
  if (!(await confirmAction(`确认将 ${dishes.length} 个菜品${word}？`, { title }))) return false
  const where = { sql: `id IN (${marksFor(dishes)})`, params: dishes.map(({ id }) => id) }
  const update = updateRows('dishes', { status, updated_at: localNow() }, where)
  const count = await changeDishes(update, '操作失败：')
  return (
    count !== false &&
    succeed(
      `成功${word} ${count} 个菜品`,
      logged(title, `${title} ${count} 个菜品：${firstNames(dishes)}`),
    )
  )
}

export async function batchAdjustPrice(
  attempt: Attempt,
  dishes: DishRow[],
  change: PriceChange,
  value: number,
) {
  if (!(await checkPermission('dish_edit'))) return false
  const changes = dishes.map((dish) => ({ ...dish, to: changedPrice(dish.price, change, value) }))
  const free = changes.find(({ to }) => to <= 0)
  if (free) return refuse(`「${free.name}」的售价会变成 0，请改小下调幅度或改用其他价格`)
  const count = changes.length
  const entries = changes
    .slice(0, NAMED_IN_LOG)
    .map(({ name, price, to }) => `「${name}」${price} → ${to}`)
  const more = count > NAMED_IN_LOG ? ` 等共 ${count} 项` : ''
  const { id, to } = changes.find(({ price, to }) => price !== to) ?? changes[0]
  const booking = {
    statements: changes.map(({ id, to }) =>
      mustChangeRow(updateById('dishes', id, { price: to, updated_at: localNow() })),
    ),
    watch: async () => async () =>
      !!(await readRow(dbQuery, 'SELECT 1 FROM dishes WHERE id = ? AND price = ?', [id, to])),
  }
  return actOnce(attempt, booking, {
    failure: '批量调价失败：',
    success: `成功调整 ${count} 个菜品价格`,
    log: logged('批量调价', `批量调价 ${count} 个菜品：${entries.join('；')}${more}`),
  })
}

export const stockWords: Record<Adjustment, string> = { set: '设置为', add: '增加', reduce: '减少' }

export async function batchAdjustStock(
  attempt: Attempt,
  dishes: DishRow[],
  kind: Adjustment,
  quantity: number,
  enableStock: boolean,
) {
  if (!(await checkPermission('dish_edit'))) return false
  const alsoSet = { stock_enabled: enableStock ? 1 : { sql: 'COALESCE(stock_enabled, 0)' } }
  const change = { kind, quantity, alsoSet, reason: '菜品管理-批量调库存' }
  const count = dishes.length
  return actOnce(attempt, stockBooking(dbQuery, dishes, change, signature()), {
    failure: '批量调库存失败：',
    success: `成功调整 ${count} 个菜品库存`,
    log: logged('批量调库存', `批量调整 ${count} 个菜品库存（${stockWords[kind]} ${quantity}）`),
  })
}

export async function exportDishList(dishes: DishRow[], categoryOf: (dish: DishRow) => string) {
  if (!(await checkPermission('dish_export'))) return false
  if (!dishes.length) return refuse('暂无菜品数据可导出')
  const result = await exportDishes(
    dishes.map((dish) => ({ ...dish, category_name: categoryOf(dish) })),
  )
  if (!result.success) return fail('导出失败：', result.error)
  return succeed(
    `导出成功：${result.fileName}`,
    logged('导出数据', `导出 ${dishes.length} 条菜品数据`),
  )
}
