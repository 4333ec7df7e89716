import type { Id } from '@/common/id'
import type { QueryRows, SqlParams } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import { pick, readSettings } from '@/ui/lib/settings/fields'
import { memberKeys } from '@/ui/lib/settings/keys'
import { isSoldSql, likePattern } from '@/ui/lib/sql'
import type { StoredMoney } from './balance'
import { levelAmountsOf, readLevelsOfStore, type LevelAmounts } from './levelUpgrade'
import type { FoundMember } from './members'

/** A row of `members` with the name of its level. */
export interface Member extends StoredMoney {
  id: Id
  phone: string
  name: string | null
  birthday: string | null
  /** The level's name when it was given; members of other stores may have only this. */
  level: string | null
  level_id: Id | null
  level_name: string | null
  points: number | null
  total_consume: number | null
  visit_count: number | null
  created_at: string | null
}

export interface MemberRow extends Member, LevelAmounts {
  /** Fraction. */
  level_discount: number | null
  /** The latest sale or recharge. */
  last_transaction_date: string | null
  /** Whether a sale gives the next level; otherwise only the staff do. */
  rises_by_sales: boolean
}

/** A condition on `members`. */
export interface MemberFilter {
  sql: string
  params: SqlParams
}

export const buildMemberFilter = (search: string, levelId: Id | null): MemberFilter => ({
  sql: [
    'status = 1',
    ...(levelId == null ? [] : ['level_id = ?']),
    ...(search ? ["(name LIKE ? ESCAPE '\\' OR phone LIKE ? ESCAPE '\\')"] : []),
  ].join(' AND '),
  params: [
    ...(levelId == null ? [] : [levelId]),
    ...(search ? [likePattern(search), likePattern(search)] : []),
  ],
})

/** Here `%` and `_` are wildcards, for a number that the guest half remembers. */
export const quickFilter = (text: string): MemberFilter => ({
  sql: 'status = 1 AND (phone LIKE ? OR name LIKE ?)',
  params: [`%${text}%`, `%${text}%`],
})

export const phoneFilter = (phone: string): MemberFilter => ({
  sql: 'status = 1 AND phone = ?',
  params: [phone],
})

export async function countMembers(query: QueryRows, { sql, params }: MemberFilter) {
  const counted = `SELECT COUNT(*) AS total FROM members WHERE ${sql}`
  return (await readRow<{ total: number }>(query, counted, params))!.total
}

/** The ids are paged first, so that `columns` are worked out for the rows shown only. */
const readPage = <Row>(
  query: QueryRows,
  columns: string,
  { sql, params }: MemberFilter,
  limit: number,
  offset: number,
  order = 'm.id DESC',
) =>
  readRows<Row>(
    query,
    `SELECT m.*, ${columns}
     FROM members m LEFT JOIN member_levels l ON l.id = m.level_id
     WHERE m.id IN (SELECT id FROM members m WHERE ${sql} ORDER BY ${order} LIMIT ? OFFSET ?)
     ORDER BY ${order}`,
    [...params, limit, offset],
  )

export const findMembers = (query: QueryRows, filter: MemberFilter, limit: number, offset = 0) =>
  readPage<Member>(query, 'l.name AS level_name', filter, limit, offset)

/** As the cashier's list shows them. */
export const findMembersByName = (
  query: QueryRows,
  filter: MemberFilter,
  limit: number,
  offset: number,
) =>
  readPage<FoundMember>(
    query,
    'l.name AS level_name, l.discount',
    filter,
    limit,
    offset,
    'm.name, m.id',
  )

/**
 * A regular has a thousand orders, and the latest is among the last few written. The plus signs
 * keep SQLite from the indexes of type and status, which most rows share.
 */
const listColumns = `
  l.name AS level_name, l.discount AS level_discount,
  (SELECT MAX(time) FROM (
     SELECT MAX(created_at) AS time FROM member_transactions
     WHERE member_id = m.id AND +type IN ('consume', 'recharge')
     UNION ALL
     SELECT * FROM (
       SELECT order_time FROM orders
       WHERE member_id = m.id AND +${isSoldSql}
       ORDER BY id DESC LIMIT 10)
   )) AS last_transaction_date`

export async function listMembers(
  query: QueryRows,
  filter: MemberFilter,
  limit: number,
  offset: number,
): Promise<MemberRow[]> {
  const [rows, levels, { enable_auto_upgrade: rises_by_sales }] = await Promise.all([
    readPage<Omit<MemberRow, keyof LevelAmounts>>(query, listColumns, filter, limit, offset),
    readLevelsOfStore(query),
    readSettings(query, pick(memberKeys, 'enable_auto_upgrade')),
  ])
  return rows.map((row) => ({ ...row, ...levelAmountsOf(row, levels), rises_by_sales }))
}

const PIECE = 1000

/** In pieces, between which the cashier gets a turn. */
export async function readAllMembers(query: QueryRows, filter: MemberFilter): Promise<Member[]> {
  const members: Member[] = []
  for (let rest = filter; ;) {
    const piece = await findMembers(query, rest, PIECE)
    members.push(...piece)
    if (piece.length < PIECE) return members
    rest = { sql: `${filter.sql} AND id < ?`, params: [...filter.params, piece.at(-1)!.id] }
  }
}
