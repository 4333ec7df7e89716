/*
 * Checks which level a total consumption gives, with the store's own amounts laid over those of
 * the levels. One table covers members known by id, by name or not at all; a second test covers
 * the switch and unreadable rules.
 */
import { expect, it, vi } from 'vitest'
import { valuesOf } from '@/ui/lib/settings/fields'
import { memberKeys } from '@/ui/lib/settings/keys'
import { resolveMemberLevelUpgrade } from './levelUpgrade'

const levels = [
  { id: 1, name: '普通会员', upgrade_amount: 0 },
  { id: 2, name: '银卡', upgrade_amount: 800 },
  { id: 3, name: '金卡', upgrade_amount: 5000 },
  { id: 4, name: '总店黑卡', upgrade_amount: 9000 },
  { id: 5, name: '已停用', upgrade_amount: 9500, status: 0 },
]
/**
 * Silver moves from 800 to 1000 and gold stays at 5000. No level has id 99, so that rule changes
 * nothing.
 */
const rules = JSON.stringify([
  { level_id: 2, required_amount: 1000 },
  { level_id: 3, required_amount: 5000 },
  { level_id: 99, required_amount: 100_000 },
])

// In the first case the unknown level counts as 0, and 500 reaches only the level at 0, which is
// no rise. In the last, 200,000 passes 9500 too, but that level is withdrawn, so 9000 wins.
it.each([
  [500, { level: '别店黑卡' }, null],
  [1200, {}, 2],
  [1200, { level: '普通' }, 2],
  [6000, { level_id: 2 }, 3],
  // Reached before, known by its name alone, or higher by the level's own threshold.
  [1200, { level_id: 2 }, null],
  [1200, { level: '金卡' }, null],
  [6000, { level: '总店黑卡' }, null],
  // By its own amount, since the store has set none; the rule for a deleted level counts no more.
  [200_000, {}, 4],
])('a consumption of %d by a member %j gives %s', (total, member, level) => {
  const settings = valuesOf(memberKeys, {
    enable_auto_upgrade: 'true',
    member_upgrade_rules: rules,
  })
  expect(resolveMemberLevelUpgrade(settings, total, member, levels)).toBe(level)
})

it('gives nothing unless switched on, and goes by the levels where no rule can be read', () => {
  const error = vi.spyOn(console, 'error').mockImplementation(() => {})
  const upgrade = (enable_auto_upgrade: string, member_upgrade_rules: string) =>
    resolveMemberLevelUpgrade(
      valuesOf(memberKeys, { enable_auto_upgrade, member_upgrade_rules }),
      6000,
      {},
      levels,
    )
  expect(upgrade('1', rules)).toBeNull()
  // Without readable rules the levels' own amounts hold: 6000 passes gold's 5000 but not 9000.
  expect(upgrade('true', '[{')).toBe(3)
  expect(upgrade('true', '[null]')).toBe(3)
  expect(error).toHaveBeenCalledTimes(2)
})
