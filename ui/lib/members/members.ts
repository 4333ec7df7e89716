import type { Id } from '@/common/id'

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
