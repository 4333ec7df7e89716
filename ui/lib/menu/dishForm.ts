import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import type { GuardedStatement, QueryRows, SqlValue } from '@/common/sql'
import { isHeadOfficeRow } from '@/ui/lib/headOffice'
import { readRow } from '@/ui/lib/read'
import { changedColumns, insertInto, mustChangeRow, updateById } from '@/ui/lib/sql'
import { detailImages, dishTags, type DishRow } from './dishes'
import { parseTimePeriods, serializeTimePeriods } from './saleWindows'
import { insertSpecs, updateSpecs, type GroupForm } from './specForm'

/** A number field that was cleared holds null. */
type Typed = number | null

export type DishFields = ReturnType<typeof dishFields>

function warnIfNoList(stored: string | null | undefined, warning: string) {
  if (stored && !Array.isArray(parseJson(stored))) console.warn(warning, stored)
}

/** What the editor shows of a row; without one, of a new dish. */
export function dishFields(dish: Partial<DishRow> = {}) {
  warnIfNoList(dish.detail_images, '详情图 JSON 解析失败，按无详情图处理:')
  warnIfNoList(dish.tags, '标签 JSON 解析失败，按空标签处理:')
  warnIfNoList(dish.time_limit, '时段 JSON 解析失败，按无时段限制处理:')
  const time_periods = parseTimePeriods(dish.time_limit)
  const counted = (value: number | null | undefined): Typed => value ?? 0
  return {
    name: dish.name ?? '',
    category_id: dish.category_id ?? undefined,
    price: counted(dish.price),
    cost_price: counted(dish.cost_price),
    unit: dish.unit || '份',
    barcode: dish.barcode ?? '',
    description: dish.description ?? '',
    image: dish.image ?? '',
    detail_images: detailImages(dish),
    tags: dishTags(dish),
    stock_enabled: dish.stock_enabled === 1,
    stock: counted(dish.stock),
    is_weight: dish.is_weight === 1,
    time_limit_enabled: time_periods.length > 0,
    time_periods,
    spec_mode: dish.spec_mode || 'none',
    spec_groups: [] as GroupForm[],
    sort: counted(dish.sort),
  }
}

/** Those of the same name as their fields, but for the times of sale; specifications are rows. */
type Column =
  'time_limit' | Exclude<keyof DishFields, 'time_limit_enabled' | 'time_periods' | 'spec_groups'>

const columnsOf = (fields: DishFields, stockIfCleared: number): Record<Column, SqlValue> => ({
  name: fields.name.trim(),
  category_id: fields.category_id ?? null,
  price: fields.price,
  cost_price: fields.cost_price ?? 0,
  unit: fields.unit,
  barcode: fields.barcode.trim(),
  description: fields.description,
  image: fields.image,
  detail_images: JSON.stringify(fields.detail_images),
  tags: JSON.stringify(fields.tags),
  stock_enabled: Number(fields.stock_enabled),
  stock: fields.stock ?? stockIfCleared,
  is_weight: Number(fields.is_weight),
  time_limit: fields.time_limit_enabled ? serializeTimePeriods(fields.time_periods) : null,
  spec_mode: fields.spec_mode,
  sort: fields.sort ?? 0,
})

/** In another mode the groups are out of sight: head office's stay as they are, the own ones go. */
const groupsOf = ({ spec_mode, spec_groups }: DishFields) =>
  spec_mode === 'multi' ? spec_groups : spec_groups.filter(isHeadOfficeRow)

export const createDish = (fields: DishFields): GuardedStatement[] => [
  insertInto('dishes', { ...columnsOf(fields, 0), status: 1 }),
  ...insertSpecs(groupsOf(fields)),
]

/** Writes only what differs from the opening: sales and pulls change the row meanwhile. */
export function updateDish(
  id: Id,
  opened: DishFields,
  fields: DishFields,
  now: string,
): GuardedStatement[] {
  const stock = opened.stock ?? 0
  const before = columnsOf(opened, stock)
  // Groups without windows come to nothing, but the column still holds them.
  if (opened.time_limit_enabled && !fields.time_limit_enabled) before.time_limit ??= '[]'
  const changed = changedColumns(before, columnsOf(fields, stock))
  return [
    mustChangeRow(updateById('dishes', id, { ...changed, updated_at: now })),
    ...updateSpecs(id, opened.spec_groups, groupsOf(fields)),
  ]
}

/** The name of another dish that carries the barcode. */
export async function barcodeOwner(query: QueryRows, barcode: string, ownId: Id | null) {
  if (!barcode) return undefined
  const sql = 'SELECT name FROM dishes WHERE barcode = ? AND id IS NOT ? LIMIT 1'
  return (await readRow<{ name: string }>(query, sql, [barcode, ownId]))?.name
}

export async function hasNamesake(query: QueryRows, fields: DishFields, ownId: Id | null) {
  const sql = 'SELECT 1 FROM dishes WHERE name = ? AND category_id = ? AND id IS NOT ? LIMIT 1'
  return !!(await readRow(query, sql, [fields.name.trim(), fields.category_id ?? null, ownId]))
}
