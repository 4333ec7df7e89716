import { sameId, type Id } from '@/common/id'
import { parseJson, readRecord } from '@/common/json'
import type { QueryRows } from '@/common/sql'
import { isHeadOfficeRow } from '@/ui/lib/headOffice'
import { readRows } from '@/ui/lib/read'

interface BoundDish {
  id: Id
  server_id: Id
}

/** Where a rule names dishes. */
interface NamingDishes {
  server_id?: Id | null
  dish_ids?: string | null
  scope_type?: string | null
  scope_ids?: string | null
  gift_type?: string | null
  gift_value?: string | null
}

function withOwnIds<Rule extends NamingDishes>(rule: Rule, dishes: BoundDish[]): Rule {
  const ownId = (named: unknown) =>
    dishes.find(({ server_id }) => sameId(server_id, named as Id))?.id ?? named
  // A text that is no list admits no dish, and an empty list would admit every one.
  const ownIds = (text: string) => {
    const list = parseJson(text)
    return Array.isArray(list) ? JSON.stringify(list.map(ownId)) : text
  }
  const own = { ...rule }
  if (rule.dish_ids) own.dish_ids = ownIds(rule.dish_ids)
  if (rule.scope_ids && rule.scope_type === 'dish') own.scope_ids = ownIds(rule.scope_ids)
  const gift = readRecord(rule.gift_value)
  if (rule.gift_type === 'dish' && gift.dish_id != null)
    own.gift_value = JSON.stringify({ ...gift, dish_id: ownId(gift.dish_id) })
  return own
}

/**
 * Reads rules with the ids that dishes have here. Head office names them by its own, and a dish that
 * was made on this till has kept another.
 */
export async function readRuleRows<Rule extends object>(
  query: QueryRows,
  sql: string,
  params?: Parameters<typeof readRows>[2],
): Promise<Rule[]> {
  const rules = await readRows<Rule>(query, sql, params)
  if (!rules.some(isHeadOfficeRow)) return rules
  const bound = 'SELECT id, server_id FROM dishes WHERE server_id <> id'
  const dishes = await readRows<BoundDish>(query, bound)
  return rules.map((rule) => (isHeadOfficeRow(rule) ? withOwnIds(rule, dishes) : rule))
}
