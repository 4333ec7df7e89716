import { sameId, type Id } from '@/common/id'
import type { UpgradeRule } from '@/ui/lib/settings/keys'
import type { Level } from './levels'

type MemberLevel = Pick<Level, 'id' | 'name' | 'upgrade_amount'>

/** The level that a member's total consumption newly reaches, or null; levels never go down. */
export function resolveMemberLevelUpgrade(
  settings: { enable_auto_upgrade: boolean; member_upgrade_rules: UpgradeRule[] },
  totalConsume: number,
  member: { level_id?: Id | null; level?: string | null },
  levels: MemberLevel[],
): Id | null {
  if (!settings.enable_auto_upgrade) return null
  const rules = settings.member_upgrade_rules.toSorted(
    (a, b) => b.required_amount - a.required_amount,
  )
  const reached = rules.find((rule) => rule.required_amount <= totalConsume)
  const next = levels.find((level) => sameId(level.id, reached?.level_id))
  if (!reached || !next) return null

  const present =
    levels.find((level) => sameId(level.id, member.level_id)) ??
    levels.find((level) => level.name === member.level)
  const presentAmount =
    rules.find((rule) => sameId(rule.level_id, present?.id))?.required_amount ??
    present?.upgrade_amount
  return presentAmount != null && presentAmount >= reached.required_amount ? null : next.id
}
