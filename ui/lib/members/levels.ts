import { sameId, type Id } from '@/common/id'
import { readList } from '@/common/json'
import type { QueryRows } from '@/common/sql'
import { formatDiscount } from '@/ui/lib/format'
import { readRows } from '@/ui/lib/read'

/** A row of `member_levels`, which only head office writes. */
export interface Level {
  id: Id
  server_id: Id | null
  name: string
  upgrade_amount: number | null
  /** Fraction: 0.95 is 5 % off. */
  discount: number | null
  description: string | null
  sort: number | null
  /** 0 once head office has withdrawn it; members may still hold it. */
  status?: number | null
}

export type LevelIds = Pick<Level, 'id' | 'server_id'>

export const readLevels = (query: QueryRows) =>
  readRows<Level>(query, 'SELECT * FROM member_levels ORDER BY sort, id')

/** Members of other stores may have only the level's name. */
export interface LevelHolder {
  level_id?: Id | null
  level?: string | null
}

export const levelOf = <Each extends Pick<Level, 'id' | 'name'>>(
  member: LevelHolder,
  levels: Each[],
): Each | undefined =>
  levels.find(({ id }) => sameId(id, member.level_id)) ??
  levels.find(({ name }) => name === member.level)

export const formatLevelDiscount = (discount: number | null): string =>
  discount == null || discount >= 1 ? '无折扣' : formatDiscount(discount)

/** A promotion or an offer that may be kept for some levels. */
export interface LevelLimited {
  server_id?: Id | null
  /** JSON list; an empty one, or a text that is none, admits everybody. */
  member_levels: string | null
}

/** Levels keep their local ids, while a rule from head office names them by head office's. */
export function admitsLevel(
  rule: LevelLimited,
  levelId: Id | null | undefined,
  levels: LevelIds[],
): boolean {
  const admitted = readList(rule.member_levels) as Id[]
  if (!admitted.length) return true
  const level = levels.find(({ id }) => sameId(id, levelId))
  const knownAs = rule.server_id ? level?.server_id || level?.id : levelId
  return admitted.some((id) => sameId(id, knownAs))
}
