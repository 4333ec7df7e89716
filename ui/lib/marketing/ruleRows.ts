import { sameId, type Id } from '@/common/id'
import { parseJson, readRecord } from '@/common/json'
import type { QueryRows } from '@/common/sql'
import { isHeadOfficeRow } from '@/ui/lib/headOffice'
import { readRows } from '@/ui/lib/read'

/** A dish or coupon that has kept an id of its own. */
interface BoundRow {
  kind: string
  id: Id
  server_id: Id
}

/** Where a rule names dishes or a coupon. */
interface Naming {
  server_id?: Id | null
  dish_ids?: string | null
  scope_type?: string | null
  scope_ids?: string | null
  gift_type?: string | null
  gift_value?: string | null
}

function withOwnIds<Rule extends Naming>(rule: Rule, bound: BoundRow[]): Rule {
  const ownId = (named: unknown, kind = 'dish') =>
    bound.find((row) => row.kind === kind && sameId(row.server_id, named as Id))?.id ?? named
  // A text that is no list admits no dish, and an empty list would admit every one.
  const ownIds = (text: string) => {
    const list = parseJson(text)
    return Array.isArray(list) ? JSON.stringify(list.map((id) => ownId(id))) : text
  }
  const own = { ...rule }
  if (rule.dish_ids) own.dish_ids = ownIds(rule.dish_ids)
  if (rule.scope_ids && rule.scope_type === 'dish') own.scope_ids = ownIds(rule.scope_ids)
  const gift = readRecord(rule.gift_value)
  for (const kind of ['dish', 'coupon']) {
    const key = `${kind}_id`
    if (rule.gift_type === kind && gift[key] != null)
      own.gift_value = JSON.stringify({ ...gift, [key]: ownId(gift[key], kind) })
  }
  return own
}

/**
 * Reads rules with the ids that dishes and coupons have here. Head office names them by its own,
 * and one whose id was taken on this till has another.
 */
export async function readRuleRows<Rule extends object>(
  query: QueryRows,
  sql: string,
  params?: Parameters<typeof readRows>[2],
): Promise<Rule[]> {
  const rules = await readRows<Rule>(query, sql, params)
  if (!rules.some(isHeadOfficeRow)) return rules
  const bound = await readRows<BoundRow>(
    query,
    `SELECT 'dish' AS kind, id, server_id FROM dishes WHERE server_id <> id
     UNION ALL SELECT 'coupon', id, server_id FROM coupons WHERE server_id <> id`,
  )
  return rules.map((rule) => (isHeadOfficeRow(rule) ? withOwnIds(rule, bound) : rule))
}
