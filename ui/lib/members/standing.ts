/*
 * Derives tags, level progress and an activity colour from a member's figures and the time passed
 * in.
 */
import { DAY_MS } from '@/common/time'
import type { Tone } from '@/ui/lib/format'
import type { MemberRow } from './memberList'

/**
 * Counts full spans of 24 hours, not calendar days: yesterday evening can still be 0 days ago.
 */
const daysSince = (time: string, now: Date) =>
  Math.floor((now.getTime() - new Date(time).getTime()) / DAY_MS)

export function getMemberTags(member: MemberRow, now = new Date()) {
  const { total_consume, visit_count, created_at, last_transaction_date: last } = member
  // The tags don't exclude one another. Day 30 still counts as new, and silence starts at day 61.
  const tags: [label: string, type: Tone, applies: boolean][] = [
    ['VIP', 'danger', (total_consume ?? 0) >= 5000],
    ['常客', 'success', (visit_count ?? 0) >= 10],
    ['新会员', 'primary', !!created_at && daysSince(created_at, now) <= 30],
    ['沉默', 'info', !!last && daysSince(last, now) > 60],
    ['未消费', 'info', !last && !visit_count],
  ]
  return tags.filter(([, , applies]) => applies).map(([label, type]) => ({ label, type }))
}

/** How far the member has come from the present level to the next, in whole per cent. */
export function getLevelProgress(member: MemberRow): number {
  if (member.next_level_amount == null) return 0
  const from = member.level_upgrade_amount ?? 0
  const way = member.next_level_amount - from
  // Also keeps the division below from meeting a zero.
  if (way <= 0) return 100
  // From 1000 to 3000, a total of 1500 gives 25. A total below the present level's threshold would
  // be negative, hence the clamp.
  const percent = Math.round((((member.total_consume ?? 0) - from) / way) * 100)
  return Math.max(0, Math.min(100, percent))
}

export function activityTone(lastActivity: string, now = new Date()): Tone {
  const days = daysSince(lastActivity, now)
  if (days <= 7) return 'success'
  if (days <= 30) return 'primary'
  return days <= 60 ? 'warning' : 'danger'
}
