/*
 * Carries a dish's specification groups from the database into the editor and back. What was
 * loaded is kept beside the edited form, and saving compares the two by id to build a list of
 * statements. Rows of head office keep their ids and are updated only where they differ, while the
 * store's own rows are deleted and inserted again. The statements must run in the order given,
 * because deletes precede inserts and an item finds its group as the newest one.
 */
import { sameId, type Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { isHeadOfficeRow } from '@/ui/lib/headOffice'
import { readRows } from '@/ui/lib/read'
import {
  changedColumns,
  deleteById,
  insertInto,
  mustChangeRow,
  newestIdOf,
  updateById,
  type SqlExpression,
} from '@/ui/lib/sql'

interface SpecRow {
  /** Absent on what was added in the editor. */
  id?: Id
  /**
   * The mark of a row from head office: the deletes below take rows where this is NULL for the
   * store's own.
   */
  server_id?: Id | null
  status?: number
  sort: number
}

export interface ItemForm extends SpecRow {
  item_name: string
  /**
   * Null while the field is empty; it is saved as 0.
   */
  price_diff: number | null
  cost_diff: number | null
  is_default: number
}

export interface GroupForm extends SpecRow {
  group_name: string
  is_required: number
  allow_multi: number
  items: ItemForm[]
}

export const newSpecItem = (sort: number): ItemForm => ({
  item_name: '',
  price_diff: 0,
  cost_diff: 0,
  is_default: 0,
  sort,
})

/**
 * The group is required, so its one item is the default from the start.
 */
export const newSpecGroup = (sort: number, group_name = '', item_name = ''): GroupForm => ({
  group_name,
  is_required: 1,
  allow_multi: 0,
  sort,
  items: [{ ...newSpecItem(0), item_name, is_default: 1 }],
})

export const preparedGroup = () => newSpecGroup(0, '规格', '标准')

/** Every group and item of the dish, the withdrawn ones too. */
export async function loadSpecGroups(query: QueryRows, dishId: Id): Promise<GroupForm[]> {
  // COALESCE turns missing flags into 0, so the form and the later comparison deal with plain
  // numbers.
  const groups = await readRows<Omit<GroupForm, 'items'>>(
    query,
    `SELECT id, server_id, status, group_name, COALESCE(is_required, 0) AS is_required,
       COALESCE(allow_multi, 0) AS allow_multi, COALESCE(sort, 0) AS sort
     FROM dish_spec_groups WHERE dish_id = ? ORDER BY sort, id`,
    [dishId],
  )
  // Reads the items of all groups in one query; they are shared out below and keep their order by
  // sort and id.
  const items = await readRows<ItemForm & { group_id: Id }>(
    query,
    `SELECT id, server_id, status, group_id, item_name, COALESCE(price_diff, 0) AS price_diff,
       COALESCE(cost_diff, 0) AS cost_diff, COALESCE(is_default, 0) AS is_default,
       COALESCE(sort, 0) AS sort
     FROM dish_spec_items WHERE group_id IN (SELECT id FROM dish_spec_groups WHERE dish_id = ?)
     ORDER BY sort, id`,
    [dishId],
  )
  return groups.map((group) => ({
    ...group,
    items: items.filter(({ group_id }) => sameId(group_id, group.id)),
  }))
}

/**
 * Returns the message for the first gap, or undefined when all is named. A name of spaces counts
 * as missing, because saving trims it.
 */
export function missingSpecName(groups: GroupForm[]): string | undefined {
  for (const { group_name, items } of groups) {
    if (!group_name.trim()) return '请填写规格组名称'
    if (items.some(({ item_name }) => !item_name.trim())) return '请填写规格选项名称'
  }
}

const hasDefault = ({ items }: GroupForm) => items.some(({ is_default }) => is_default)

/** Only what has to be answered needs a preselected answer. */
export function ensureDefault(group: GroupForm): void {
  // Changes the form in place. An optional group and one without items are left as they are.
  if (group.is_required && group.items.length && !hasDefault(group)) group.items[0].is_default = 1
}

/**
 * Matches by id, so a renamed or moved row still finds its stored version.
 */
const twinOf = <Row extends SpecRow>(row: Row, rows: Row[]) =>
  rows.find(({ id }) => sameId(id, row.id))

/** Gives every required group a default, but for one that head office has sent without. */
export function ensureDefaults(groups: GroupForm[], stored: GroupForm[]): void {
  // The stored groups must be separate objects from the edited ones: a default set here would
  // otherwise appear on both sides, and `updateSpecs` would see no change to write.
  for (const group of groups) {
    const before = twinOf(group, stored)
    // Judged by the stored version, before the form is touched. The first item tells whose items
    // they are; the empty object stands in for a group without any.
    const sentWithout = before && !hasDefault(before) && isHeadOfficeRow(group.items[0] ?? {})
    if (!sentWithout) ensureDefault(group)
  }
}

/**
 * Only these columns are compared and updated, so a changed sort or status of a head office row is
 * not written.
 */
const groupColumns = ({ group_name, is_required, allow_multi }: GroupForm) => ({
  group_name: group_name.trim(),
  is_required,
  allow_multi,
})

const itemColumns = ({ item_name, price_diff, cost_diff, is_default }: ItemForm) => ({
  item_name: item_name.trim(),
  price_diff: price_diff ?? 0,
  cost_diff: cost_diff ?? 0,
  is_default,
})

/**
 * For inserts only. A sort of 0 gives way to the place in the list: 0 at position 2 becomes 2,
 * while 5 stays 5. Rewritten rows are on offer again with status 1.
 */
const placed = (row: SpecRow, position: number) => ({ sort: row.sort || position, status: 1 })

const insertItem = (group_id: Id | SqlExpression, item: ItemForm, position: number) =>
  insertInto('dish_spec_items', { group_id, ...itemColumns(item), ...placed(item, position) })

/**
 * The items must follow their group directly, before the next group is inserted, or they would be
 * attached to the wrong one.
 */
const insertGroup = (dish_id: Id | SqlExpression, group: GroupForm, position: number) => [
  insertInto('dish_spec_groups', { dish_id, ...groupColumns(group), ...placed(group, position) }),
  ...group.items.map((item, place) => insertItem(newestIdOf('dish_spec_groups'), item, place)),
]

/** Follows the insert of the dish. */
export const insertSpecs = (groups: GroupForm[]): GuardedStatement[] =>
  groups.flatMap((group, position) => insertGroup(newestIdOf('dishes'), group, position))

/** Deletes the stored rows, but for those of head office that are still in the form. */
const deleteReplaced = (table: string, stored: SpecRow[], edited: SpecRow[]) =>
  stored
    .filter((row) => !isHeadOfficeRow(row) || !twinOf(row, edited))
    .map(({ id }) => deleteById(table, id!))

/** A row that is written no longer takes head office's values, so an unchanged one is not. */
function updateChanged<Row extends SpecRow>(
  table: string,
  columnsOf: (row: Row) => Record<string, string | number>,
  before: Row,
  after: Row,
): GuardedStatement[] {
  // Both sides pass through the same function, so a space at the end of a name or null instead of
  // 0 is no change.
  const changed = changedColumns(columnsOf(before), columnsOf(after))
  return Object.keys(changed).length ? [mustChangeRow(updateById(table, after.id!, changed))] : []
}

/**
 * The own items go first: the inserts at the end set no `server_id`, and a later delete would take
 * them too. Items of head office that left the form are deleted by id, and the rest are updated.
 */
const updateHeadOfficeGroup = (before: GroupForm, group: GroupForm): GuardedStatement[] => [
  ...updateChanged('dish_spec_groups', groupColumns, before, group),
  {
    sql: 'DELETE FROM dish_spec_items WHERE group_id = ? AND server_id IS NULL',
    params: [group.id!],
  },
  ...deleteReplaced('dish_spec_items', before.items, group.items),
  ...group.items.flatMap((item, position) =>
    isHeadOfficeRow(item)
      ? updateChanged('dish_spec_items', itemColumns, twinOf(item, before.items)!, item)
      : insertItem(group.id!, item, position),
  ),
]

/** The store's own rows are written anew; those of head office stay, for later pulls to find. */
export function updateSpecs(
  dishId: Id,
  stored: GroupForm[],
  groups: GroupForm[],
): GuardedStatement[] {
  // Another window may have written the own rows anew since they were read.
  const deleteOwn = {
    sql: 'DELETE FROM dish_spec_groups WHERE dish_id = ? AND server_id IS NULL',
    params: [dishId],
  }
  // With an empty form only the groups that were read are deleted, by id. Otherwise all own groups
  // go, including any written since, and this must precede the inserts, whose rows would match the
  // same condition.
  return [
    ...(groups.length ? [deleteOwn] : []),
    ...deleteReplaced('dish_spec_groups', stored, groups),
    ...groups.flatMap((group, position) =>
      isHeadOfficeRow(group)
        ? updateHeadOfficeGroup(twinOf(group, stored)!, group)
        : insertGroup(dishId, group, position),
    ),
  ]
}
