import type { CartMember } from './cart'

export interface FoundMember extends CartMember {
  phone: string
  birthday?: string | null
}

/** Makes a typed text a pattern in which `%` and `_` stand for themselves (with ESCAPE '\'). */
export const likePattern = (text: string): string => `%${text.replace(/[\\%_]/g, '\\$&')}%`

export function isBirthdayMonth(
  { birthday }: Pick<FoundMember, 'birthday'>,
  today = new Date(),
): boolean {
  const month = /^\d{4}-(\d{1,2})/.exec(birthday ?? '')?.[1]
  return month !== undefined && Number(month) === today.getMonth() + 1
}
