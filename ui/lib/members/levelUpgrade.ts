import { sameId, type Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { inTenths } from '@/ui/lib/format'
import { pick, readSettings } from '@/ui/lib/settings/fields'
import { memberKeys, type UpgradeRule } from '@/ui/lib/settings/keys'
import { levelOf, readLevels, type Level, type LevelHolder } from './levels'

type MemberLevel = Pick<Level, 'id' | 'name' | 'upgrade_amount'>

/** Puts the amounts that the store has set in place of those that came with the levels. */
export const withStoreAmounts = <Each extends MemberLevel>(
  levels: Each[],
  rules: UpgradeRule[],
): Each[] =>
  levels.map((level) => {
    const rule = rules.find(({ level_id }) => sameId(level_id, level.id))
    return { ...level, upgrade_amount: rule?.required_amount ?? level.upgrade_amount }
  })

/** The levels with the amounts at which a sale gives them; with none while it gives none. */
export async function readReachableLevels(query: QueryRows): Promise<Level[]> {
  const [levels, settings] = await Promise.all([
    readLevels(query),
    readSettings(query, pick(memberKeys, 'enable_auto_upgrade', 'member_upgrade_rules')),
  ])
  return settings.enable_auto_upgrade
    ? withStoreAmounts(levels, settings.member_upgrade_rules)
    : levels.map((level) => ({ ...level, upgrade_amount: null }))
}

/** The consumption for which the member's level stands, and that for which the next one does. */
export interface LevelAmounts {
  level_upgrade_amount: number | null
  next_level_amount: number | null
}

export function levelAmountsOf(member: LevelHolder, levels: MemberLevel[]): LevelAmounts {
  const present = levelOf(member, levels)?.upgrade_amount ?? null
  const higher = levels.flatMap(({ upgrade_amount: amount }) =>
    amount != null && amount > (present ?? 0) ? [amount] : [],
  )
  return {
    level_upgrade_amount: present,
    next_level_amount: higher.length ? Math.min(...higher) : null,
  }
}

/** The rows of the settings page: one for each level of the store. */
export const upgradeRulesOf = (levels: Level[], stored: UpgradeRule[]): UpgradeRule[] =>
  withStoreAmounts(levels, stored).map(({ id, name, upgrade_amount, discount }) => ({
    level_id: id,
    level_name: name,
    required_amount: upgrade_amount,
    discount:
      stored.find(({ level_id }) => sameId(level_id, id))?.discount ?? inTenths(discount ?? 1),
  }))

/** The level that a member's total consumption newly reaches, or null; levels never go down. */
export function resolveMemberLevelUpgrade(
  settings: { enable_auto_upgrade: boolean; member_upgrade_rules: UpgradeRule[] },
  totalConsume: number,
  member: LevelHolder,
  levels: MemberLevel[],
): Id | null {
  if (!settings.enable_auto_upgrade) return null
  const steps = withStoreAmounts(levels, settings.member_upgrade_rules)
  // A level that is unknown here may be a high one: the lowest, which asks for nothing, is no rise.
  const presentAmount = levelOf(member, steps)?.upgrade_amount ?? 0
  const [next] = steps
    .flatMap(({ id, upgrade_amount: amount }) => (amount == null ? [] : [{ id, amount }]))
    .filter(({ amount }) => amount <= totalConsume)
    .toSorted((a, b) => b.amount - a.amount)
  return next && next.amount > presentAmount ? next.id : null
}
