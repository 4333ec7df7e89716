import { sameId, type Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'

export interface SpecItem {
  id: Id
  group_id: Id
  item_name: string
  /** Yuan, may be negative. */
  price_diff: number | null
  is_default: number
}

export interface SpecGroup {
  id: Id
  group_name: string
  is_required: number
  allow_multi: number
  items: SpecItem[]
}

/** The chosen item ids by group id. */
export type SpecSelections = Record<string, Id[]>

export interface SpecData {
  selections: SpecSelections
  /** Yuan for one unit. */
  finalPrice: number
  specText: string | null
}

/** That a dish was made with sizes on another till. They stay there, and are yet to be entered here. */
export const lacksSpecsSql = `(dishes.spec_mode = 'multi'
  AND NOT EXISTS (SELECT 1 FROM dish_spec_groups WHERE dish_id = dishes.id))`

/** The groups and items that are on offer. */
export async function readSpecGroups(query: QueryRows, dishId: Id): Promise<SpecGroup[]> {
  const groups = await readRows<SpecGroup>(
    query,
    'SELECT * FROM dish_spec_groups WHERE dish_id = ? AND status = 1 ORDER BY sort, id',
    [dishId],
  )
  return Promise.all(
    groups.map(async (group) => ({
      ...group,
      items: await readRows<SpecItem>(
        query,
        'SELECT * FROM dish_spec_items WHERE group_id = ? AND status = 1 ORDER BY sort, id',
        [group.id],
      ),
    })),
  )
}

export const isChosen = (selections: SpecSelections, group: SpecGroup, item: SpecItem): boolean =>
  (selections[String(group.id)] ?? []).some((id) => sameId(id, item.id))

/** Nobody pays for an extra that nobody ordered: in an optional group only free defaults count. */
export const canBePreselected = (
  { is_required }: Pick<SpecGroup, 'is_required'>,
  { price_diff }: Pick<SpecItem, 'price_diff'>,
): boolean => !!is_required || !(Number(price_diff) > 0)

export const isPreselected = (
  group: Pick<SpecGroup, 'is_required'>,
  item: Pick<SpecItem, 'is_default' | 'price_diff'>,
): boolean => !!item.is_default && canBePreselected(group, item)

export function defaultSelections(groups: SpecGroup[]): SpecSelections {
  return Object.fromEntries(
    groups.map((group) => {
      const defaults = group.items.filter((item) => isPreselected(group, item)).map(({ id }) => id)
      return [String(group.id), group.allow_multi ? defaults : defaults.slice(0, 1)]
    }),
  )
}

/** A required single choice is only replaced; any other can be taken back. */
export function toggleSpecItem(
  selections: SpecSelections,
  group: SpecGroup,
  item: SpecItem,
): SpecSelections {
  const key = String(group.id)
  const chosen = selections[key] ?? []
  const others = group.allow_multi ? chosen.filter((id) => !sameId(id, item.id)) : []
  const takenBack = isChosen(selections, group, item) && (group.allow_multi || !group.is_required)
  return { ...selections, [key]: takenBack ? others : [...others, item.id] }
}

export const missingSpec = (
  groups: SpecGroup[],
  selections: SpecSelections,
): SpecGroup | undefined =>
  groups.find((group) => group.is_required && !selections[String(group.id)]?.length)

/** What one unit costs with its choices; they may make it free, and no cheaper. */
export const priceWithChoices = (price: number, choices: Partial<SpecItem>[]): number =>
  Math.max(0, roundTo(choices.reduce((sum, each) => sum + (Number(each.price_diff) || 0), price)))

export function specData(
  price: number,
  specGroups: SpecGroup[],
  selections: SpecSelections,
): SpecData {
  const chosen = specGroups
    .map((group) => ({
      group,
      items: group.items.filter((item) => isChosen(selections, group, item)),
    }))
    .filter(({ items }) => items.length > 0)
  return {
    selections,
    finalPrice: priceWithChoices(
      price,
      chosen.flatMap(({ items }) => items),
    ),
    specText:
      chosen
        .map(
          ({ group, items }) => `${group.group_name}: ${items.map((i) => i.item_name).join('、')}`,
        )
        .join('; ') || null,
  }
}
