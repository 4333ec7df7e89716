/*
 * Builds the SQL for registering, editing, regrading and closing members, and leaves running it to
 * the caller. Registration and both ways of changing a level go through `levelColumns`, so that id
 * and name are written together. Before an account is closed, the asset query feeds
 * `remainingAssets`, which words what is in the way; the closing update tests status and balance
 * once more, but not coupons or gifts.
 */
import { sameId, type Id } from '@/common/id'
import { yuanText } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import {
  insertInto,
  marksFor,
  moneySql,
  mustChangeRow,
  updateRows,
  type SqlRow,
} from '@/ui/lib/sql'

export interface MemberFields {
  /**
   * Set at registration; `editMember` does not write it.
   */
  phone: string
  name: string
  birthday: string | null
  level_id: Id | null
}

/**
 * Shared by the subqueries for id and name so that both pick the same row; the id settles equal
 * `sort` values.
 */
const firstLevel = 'FROM member_levels ORDER BY sort, id LIMIT 1'

/** Other stores and head office know a member's level by its name alone. */
export const levelColumns = (levelId: Id | null): SqlRow =>
  levelId == null
    ? {
        level_id: { sql: `(SELECT id ${firstLevel})` },
        level: { sql: `COALESCE((SELECT name ${firstLevel}), '普通')` },
      }
    : {
        level_id: levelId,
        level: { sql: '(SELECT name FROM member_levels WHERE id = ?)', params: [levelId] },
      }

/** Without a level the member gets the first one. */
export const registerMember = (
  { phone, name, birthday, level_id }: Pick<MemberFields, 'phone' | 'name'> & Partial<MemberFields>,
  now: string,
) =>
  insertInto('members', {
    phone,
    name,
    birthday: birthday || null,
    ...levelColumns(level_id ?? null),
    created_at: now,
  })

/** Writes only what was changed in the form: a sale may have raised the level meanwhile. */
export function editMember(
  stored: { id: Id; name: string | null; birthday: string | null; level_id: Id | null },
  { name, birthday, level_id }: MemberFields,
  now: string,
): GuardedStatement {
  // Spreading `false` adds no column, so unchanged fields stay out of the update. An empty
  // birthday equals a stored null, and a null level means keep the present one.
  const changed = {
    ...(name !== stored.name && { name }),
    ...((birthday || null) !== stored.birthday && { birthday: birthday || null }),
    ...(level_id != null && !sameId(level_id, stored.level_id) && levelColumns(level_id)),
  }
  return updateRows(
    'members',
    { ...changed, updated_at: now },
    { sql: 'id = ? AND status = 1', params: [stored.id] },
  )
}

export const changeLevel = (memberIds: Id[], levelId: Id, now: string) =>
  updateRows(
    'members',
    { ...levelColumns(levelId), updated_at: now },
    { sql: `id IN (${marksFor(memberIds)})`, params: memberIds },
  )

export interface MemberAssets {
  /**
   * 1 only for an active member whose balance is above 0.
   */
  hasBalance: 0 | 1
  balance: number
  activeCoupons: number
  pendingGifts: number
}

/**
 * Takes two parameters, the member's id and then the time. A null or empty `expire_at` never
 * expires; others are compared as text, so `now` must have the same format.
 */
const unusedOf = (table: string) => `(SELECT COUNT(*) FROM ${table}
  WHERE member_id = ? AND status = 0 AND (COALESCE(expire_at, '') = '' OR expire_at > ?))`

/**
 * The parameters follow the question marks in the text: id and time for coupons, the same for
 * gifts, then the id of the inner query. An unknown id gives no row.
 */
export const buildMemberAssetCheckQuery = (id: Id, now: string) => ({
  sql: `SELECT balance, balance > 0 AND status = 1 AS hasBalance,
          ${unusedOf('member_coupons')} AS activeCoupons,
          ${unusedOf('member_gifts')} AS pendingGifts
        FROM (SELECT ${moneySql('balance')} AS balance, status FROM members WHERE id = ?)`,
  params: [id, now, id, now, id],
})

/** What keeps an account from being closed. */
export const remainingAssets = ({
  hasBalance,
  balance,
  activeCoupons,
  pendingGifts,
}: MemberAssets) => [
  ...(hasBalance ? [`账户余额 ${yuanText(balance)} 未清退`] : []),
  ...(activeCoupons > 0 ? [`有效优惠券 ${activeCoupons} 张未使用`] : []),
  ...(pendingGifts > 0 ? [`未核销赠品 ${pendingGifts} 份`] : []),
]

/** The row stays for its history; the suffix frees the phone number for a new account. */
export const buildMemberDeactivationStatements = (id: Id): GuardedStatement[] => [
  mustChangeRow(
    updateRows(
      'members',
      { status: 0, phone: { sql: "phone || '#DEL#' || id" }, name: '已注销会员' },
      { sql: `id = ? AND status = 1 AND ${moneySql('balance')} = 0`, params: [id] },
    ),
    '注销失败（会员已注销或账户仍有余额），请刷新后重试',
  ),
]
