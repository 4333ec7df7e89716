import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { inTenths } from '@/ui/lib/format'
import { readRow } from '@/ui/lib/read'

/** A row of `members` with the name and the discount of its level. */
export interface CartMember {
  id: Id
  name: string
  phone?: string | null
  balance?: number | null
  points?: number | string | null
  level_id?: Id | null
  level_name?: string | null
  /** Fraction: 0.95 is 5 % off. */
  discount?: number | null
  total_consume?: number | null
  isBirthdayMonth?: boolean
}

export interface FoundMember extends CartMember {
  phone: string
  birthday?: string | null
}

export function isBirthdayMonth(
  { birthday }: Pick<FoundMember, 'birthday'>,
  today = new Date(),
): boolean {
  const month = /^\d{4}-(\d{1,2})/.exec(birthday ?? '')?.[1]
  return month !== undefined && Number(month) === today.getMonth() + 1
}

const birthdayRate = 8.8

/** Tenths; 10 for a member without a discount, and for none. */
export function memberRate(member: CartMember | null): number {
  const discount = Number(member?.discount)
  const levelRate = discount > 0 && discount < 1 ? inTenths(discount) : 10
  return member?.isBirthdayMonth ? Math.min(levelRate, birthdayRate) : levelRate
}

export async function readCartMember(query: QueryRows, id: Id | null): Promise<CartMember | null> {
  const member = await readRow<FoundMember>(
    query,
    `SELECT m.*, l.name AS level_name, l.discount FROM members m
     LEFT JOIN member_levels l ON l.id = m.level_id WHERE m.id = ?`,
    [id],
  )
  return member ? { ...member, isBirthdayMonth: isBirthdayMonth(member) } : null
}

/** Since the member was chosen, they may have recharged, or paid at another till. */
export async function rereadAccount(query: QueryRows, member: CartMember): Promise<void> {
  const reply = await query('SELECT balance, points FROM members WHERE id = ?', [member.id])
  if (reply.success) Object.assign(member, reply.data?.[0])
}
