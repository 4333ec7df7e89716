import { sameId, type Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { inTenths } from '@/ui/lib/format'
import { pick, readSettings } from '@/ui/lib/settings/fields'
import { memberKeys, type UpgradeRule } from '@/ui/lib/settings/keys'
import { levelOf, readLevels, type Level, type LevelHolder } from './levels'

type MemberLevel = Pick<Level, 'id' | 'name' | 'upgrade_amount' | 'status'>

/** Puts the amounts that the store has set in place of those that came with the levels. */
const withStoreAmounts = <Each extends MemberLevel>(levels: Each[], rules: UpgradeRule[]): Each[] =>
  levels.map((level) => {
    const rule = rules.find(({ level_id }) => sameId(level_id, level.id))
    return { ...level, upgrade_amount: rule?.required_amount ?? level.upgrade_amount }
  })

/** With the amounts at which a sale gives them, once it does. */
export async function readLevelsOfStore(query: QueryRows): Promise<Level[]> {
  const [levels, { member_upgrade_rules }] = await Promise.all([
    readLevels(query),
    readSettings(query, pick(memberKeys, 'member_upgrade_rules')),
  ])
  return withStoreAmounts(levels, member_upgrade_rules)
}

const steps = (levels: MemberLevel[]) =>
  levels.flatMap(({ id, status, upgrade_amount: amount }) =>
    status === 0 || amount == null ? [] : [{ id, amount }],
  )

/** The consumption for which the member's level stands, and that for which the next one does. */
export interface LevelAmounts {
  level_upgrade_amount: number | null
  next_level_amount: number | null
}

export function levelAmountsOf(member: LevelHolder, levels: MemberLevel[]): LevelAmounts {
  const present = levelOf(member, levels)?.upgrade_amount ?? null
  const [next] = steps(levels)
    .filter(({ amount }) => amount > (present ?? 0))
    .toSorted((a, b) => a.amount - b.amount)
  return { level_upgrade_amount: present, next_level_amount: next?.amount ?? null }
}

/** The rows of the settings page: one for each level that the store gives. */
export const upgradeRulesOf = (levels: Level[], stored: UpgradeRule[]): UpgradeRule[] =>
  withStoreAmounts(levels, stored)
    .filter(({ status }) => status !== 0)
    .map(({ id, name, upgrade_amount, discount }) => ({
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
  const known = withStoreAmounts(levels, settings.member_upgrade_rules)
  // A level that is unknown here may be a high one: the lowest, which asks for nothing, is no rise.
  const present = levelOf(member, known)?.upgrade_amount ?? 0
  const [next] = steps(known)
    .filter(({ amount }) => amount <= totalConsume)
    .toSorted((a, b) => b.amount - a.amount)
  return next && next.amount > present ? next.id : null
}
