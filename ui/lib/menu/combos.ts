/*
 * Reads combos for sale, for the list and for the editor, and builds the SQL that saves one. A
 * dish in the editor is a `ComboDish`, either read back from the database or made by `comboDish`
 * from a picked dish. Both carry the chosen specs as JSON in `spec_selections`, from which
 * `describeComboDish` derives text and price. Saving an existing combo replaces its dish rows, so
 * the form must hold the complete list.
 */
import { sameId, type Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { isOtherTillsCombo } from '@/common/otherTillsCombo'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { isHeadOfficeRow } from '@/ui/lib/headOffice'
import { readRow, readRows } from '@/ui/lib/read'
import { insertInto, mustChangeRow, newestIdOf, updateById } from '@/ui/lib/sql'
import type { Combo } from './dishes'
import { priceWithChoices, type SpecGroup, type SpecItem } from './specs'

export const readCombosOnSale = (query: QueryRows) =>
  readRows<Combo>(query, 'SELECT * FROM combo_packages WHERE status = 1 ORDER BY sort, id DESC')

export interface ComboRow extends Combo {
  description: string | null
  sort: number | null
  created_at: string | null
  server_id: Id | null
  store_id: Id | null
  /**
   * Comes from `sync_config` and is the same on each row; null where no store id is kept there.
   */
  own_store_id: string | null
  is_other_tills: 0 | 1
  item_count: number
}

export const loadComboList = (query: QueryRows) =>
  readRows<ComboRow>(
    query,
    `SELECT c.*, (SELECT value FROM sync_config WHERE key = 'storeId') AS own_store_id,
       ${isOtherTillsCombo('c')} AS is_other_tills,
       (SELECT COUNT(*) FROM combo_package_items WHERE combo_id = c.id) AS item_count
     FROM combo_packages c ORDER BY sort, id DESC`,
  )

/** The store's own combos get a `server_id` too, once head office has heard of them. */
export const isHeadOfficeCombo = (combo: ComboRow): boolean =>
  isHeadOfficeRow(combo) && !(combo.store_id && sameId(combo.store_id, combo.own_store_id))

/** One dish of a combo, in the editor. */
export interface ComboDish {
  dish_id: Id
  dish_name: string
  /** The dish's own price, without its choices. */
  price: number
  quantity: number
  spec_selections: string | null
}

/**
 * The LEFT JOIN keeps the row of a deleted dish, under a placeholder name and at price 0, so that
 * it shows up in the editor. An empty `spec_selections` becomes null, which is how a plain dish is
 * told from one with choices.
 */
export const readComboDishes = (query: QueryRows, comboId: Id) =>
  readRows<ComboDish>(
    query,
    `SELECT i.dish_id, COALESCE(d.name, '已删除菜品') AS dish_name, COALESCE(d.price, 0) AS price,
       COALESCE(i.quantity, 1) AS quantity, NULLIF(i.spec_selections, '') AS spec_selections
     FROM combo_package_items i LEFT JOIN dishes d ON d.id = i.dish_id
     WHERE i.combo_id = ? ORDER BY i.sort, i.id`,
    [comboId],
  )

/** The names and the price of a row with the choices as they were when it was added. */
export function describeComboDish({ price, spec_selections }: ComboDish) {
  // No choices are read as an empty list. `undefined` marks text that can't be parsed; it is
  // reported and then counts as no choices.
  const stored = parseJson(spec_selections ?? '[]')
  if (stored === undefined) console.warn('解析规格选择失败:', spec_selections)
  // Null entries in the list would break the destructuring of `item_name`, so they are filtered
  // out.
  const choices: Partial<SpecItem>[] = Array.isArray(stored) ? stored.filter(Boolean) : []
  return {
    specText: choices.map(({ item_name }) => item_name).join('、'),
    unitPrice: priceWithChoices(price, choices),
  }
}

export interface PickableDish {
  id: Id
  name: string
  price: number
  category_name: string | null
  /** None for a plain dish. */
  groups: SpecGroup[]
}

export async function loadPickableDishes(query: QueryRows): Promise<PickableDish[]> {
  // The three lists are read side by side and joined in memory through the maps below.
  const [dishes, groups, items] = await Promise.all([
    readRows<Omit<PickableDish, 'groups'>>(
      query,
      `SELECT d.id, d.name, d.price, c.name AS category_name
       FROM dishes d LEFT JOIN dish_categories c ON c.id = d.category_id
       WHERE d.status = 1 ORDER BY d.sort, d.id`,
    ),
    readRows<SpecGroup & { dish_id: Id }>(
      query,
      `SELECT g.id, g.dish_id, g.group_name, g.is_required, g.allow_multi
       FROM dish_spec_groups g JOIN dishes d ON d.id = g.dish_id
       WHERE g.status = 1 AND d.spec_mode = 'multi' ORDER BY g.sort, g.id`,
    ),
    readRows<SpecItem>(
      query,
      `SELECT id, group_id, item_name, price_diff, is_default
       FROM dish_spec_items WHERE status = 1 ORDER BY sort, id`,
    ),
  ])
  // A Map keeps the order of insertion, so the dishes come out as the query sorted them.
  const dishById = new Map(dishes.map((dish) => [dish.id, { ...dish, groups: [] as SpecGroup[] }]))
  const groupById = new Map(
    groups.map((group) => [group.id, { ...group, items: [] as SpecItem[] }]),
  )
  // Items whose group wasn't read, because it is disabled or its dish isn't in `multi` mode, fall
  // away at `?.`, as do groups of dishes that aren't on sale. Appending keeps the sort order of
  // the queries.
  for (const item of items) groupById.get(item.group_id)?.items.push(item)
  for (const group of groupById.values()) dishById.get(group.dish_id)?.groups.push(group)
  return [...dishById.values()]
}

/** `chosen` holds the item of each of the dish's groups, in their order. */
export function comboDish(dish: PickableDish, chosen: (SpecItem | undefined)[] = []): ComboDish {
  // `place` links a group to its choice, so a group left open needs a gap in `chosen`: with
  // `[undefined, item]` only the second group yields an entry. Names and price difference are
  // copied, so later changes to the dish don't alter the combo.
  const choices = dish.groups.flatMap(({ id, group_name }, place) => {
    const item = chosen[place]
    if (!item) return []
    const { item_name, price_diff } = item
    return { group_id: id, group_name, item_id: item.id, item_name, price_diff: price_diff ?? 0 }
  })
  return {
    dish_id: dish.id,
    dish_name: dish.name,
    price: dish.price,
    quantity: 1,
    spec_selections: choices.length ? JSON.stringify(choices) : null,
  }
}

/** Rows for those of the plain dishes that the combo does not hold yet. */
export const newPlainDishes = (held: ComboDish[], dishes: PickableDish[]): ComboDish[] =>
  dishes
    .filter(({ id }) => !held.some((row) => sameId(row.dish_id, id) && !row.spec_selections))
    .map((dish) => comboDish(dish))

/**
 * Called without arguments it gives the form for a new combo. The casts allow null for a number
 * while it is being edited; `comboStatements` saves a null `sort` as 0.
 */
export const comboFields = (combo: Partial<ComboRow> = {}, dishes: ComboDish[] = []) => ({
  name: combo.name ?? '',
  description: combo.description ?? '',
  price: (combo.price ?? 0) as number | null,
  image: combo.image ?? '',
  sort: (combo.sort ?? 0) as number | null,
  status: combo.status ?? 1,
  allow_marketing: combo.allow_marketing ?? 1,
  dishes,
})

export type ComboFields = ReturnType<typeof comboFields>

/**
 * `IS NOT` also works for a new combo: with a null `ownId` it holds for each stored row, whereas
 * `<>` would match none and find no name taken.
 */
export const isComboNameTaken = async (query: QueryRows, name: string, ownId: Id | null) =>
  !!(await readRow(query, 'SELECT 1 FROM combo_packages WHERE name = ? AND id IS NOT ?', [
    name,
    ownId,
  ]))

/** Without an id it adds the combo. */
export function comboStatements(
  id: Id | null,
  { dishes, ...fields }: ComboFields,
  now: string,
): GuardedStatement[] {
  const row = { ...fields, sort: fields.sort ?? 0, updated_at: now }
  // The position in the form becomes `sort`, starting at 0. A new combo has no id yet when the
  // statements are built, so `newestIdOf` looks it up as they run, and the combo's own insert must
  // come before these.
  const insertDishes = dishes.map(({ dish_id, quantity, spec_selections }, sort) =>
    insertInto('combo_package_items', {
      combo_id: id ?? newestIdOf('combo_packages'),
      dish_id,
      quantity,
      sort,
      spec_selections,
      created_at: now,
    }),
  )
  if (id === null)
    return [insertInto('combo_packages', { ...row, created_at: now }), ...insertDishes]
  // The guarded update goes first, so a combo deleted meanwhile fails before its dish rows are
  // touched. The DELETE has no guard, as a combo may hold no dishes.
  return [
    mustChangeRow(updateById('combo_packages', id, row)),
    { sql: 'DELETE FROM combo_package_items WHERE combo_id = ?', params: [id] },
    ...insertDishes,
  ]
}
