/*
 * Finds pairs of enabled activities that may get in each other's way. Every activity is first
 * resolved to the dishes it covers, then each pair is compared by period and by dishes, and
 * verdict words the outcome. Sharing only one of the two is reported as well, with a milder
 * suggestion.
 */
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { dishesIn } from './activityForms'
import type { Choices } from './ruleForms'
import { periodOf, readEnabledActivities, readIds, type Activity } from './rules'

export interface Conflict {
  type: 'time' | 'dish' | 'both'
  title: string
  activity1: Activity
  activity2: Activity
  detail: string
  suggestion: string
}

type Menu = Pick<Choices, 'dishes'>

/** Null stands for all dishes. */
function coverageOf(activity: Activity, menu: Menu): Set<Id> | null {
  if (activity.type === 'fullreduce') {
    // A missing, empty or "[]" list restricts nothing, so it stands for all dishes.
    return (activity.dish_ids || '[]') === '[]' ? null : new Set(readIds(activity.dish_ids))
  }
  if (activity.type === 'secondhalf') {
    const { dish_ids, category_ids } = activity
    // Dishes saved with the categories are joined with those that the categories hold now.
    return new Set([...readIds(dish_ids), ...dishesIn(menu, readIds(category_ids))])
  }
  if (activity.scope_type === 'all' || !activity.scope_ids) return null
  const ids = readIds(activity.scope_ids)
  return new Set(activity.scope_type === 'category' ? dishesIn(menu, ids) : ids)
}

function periodOverlap(first: Activity, second: Activity): string | null {
  const [a, b] = [periodOf(first), periodOf(second)]
  // An activity without a period overlaps with any other.
  if (!a || !b) return a || b ? '其中一个为长期有效活动' : '均为长期有效活动'
  // Both ends count, so a period that ends on the day another starts overlaps with it.
  return a[0] <= b[1] && a[1] >= b[0] ? `${a.join(' ~ ')} 与 ${b.join(' ~ ')}` : null
}

function dishOverlap(a: Set<Id> | null, b: Set<Id> | null): string | null {
  if (!a || !b) return a || b ? '其中一个适用于全部菜品' : '均适用于全部菜品'
  const shared = [...a].filter((id) => b.has(id)).length
  // No shared dish gives null, which verdict takes as no overlap.
  return shared ? `${shared} 个菜品重叠` : null
}

function verdict(time: string | null, dishes: string | null) {
  if (time && dishes) {
    return {
      type: 'both' as const,
      detail: '活动时间重叠且涉及相同菜品，可能导致优惠叠加计算复杂',
      suggestion: '建议调整活动时间或适用菜品范围，避免重叠',
    }
  }
  if (time) {
    return {
      type: 'time' as const,
      detail: `活动时间存在重叠：${time}`,
      suggestion: '如果是不同菜品的活动，可忽略此冲突',
    }
  }
  if (!dishes) return null
  return {
    type: 'dish' as const,
    detail: `涉及相同菜品：${dishes}`,
    suggestion: '如果活动时间不重叠，可忽略此冲突',
  }
}

/** Each pair of enabled activities that share days or dishes. */
export async function detectActivityConflicts(query: QueryRows): Promise<Conflict[]> {
  const activities = await readEnabledActivities(query)
  const dishes = await readRows<Menu['dishes'][number]>(query, 'SELECT id, category_id FROM dishes')
  // Worked out once per activity and kept in the same order, so that i and j index both lists.
  const covered = activities.map((activity) => coverageOf(activity, { dishes }))
  return activities.flatMap((activity1, i) =>
    activities.flatMap((activity2, j) => {
      // Taking only j > i meets each pair once and never an activity with itself: three activities
      // give 0-1, 0-2 and 1-2.
      const found =
        j > i && verdict(periodOverlap(activity1, activity2), dishOverlap(covered[i], covered[j]))
      const title = `${activity1.name} 与 ${activity2.name}`
      return found ? [{ ...found, title, activity1, activity2 }] : []
    }),
  )
}
