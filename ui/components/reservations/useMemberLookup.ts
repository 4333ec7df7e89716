/*
 * Looks up a member while the phone is typed, keeping only the answer to the latest input.
 */
import { ref, shallowRef } from 'vue'
import { dbQuery } from '@/ui/core/database'
import { findMemberByPhone, type BookingMember } from '@/ui/lib/tables/reservations'

const MOBILE_LENGTH = 11

/** Shows whose phone is being typed. Saving looks again, so nothing depends on this answer. */
export function useMemberLookup(onFound: (member: BookingMember) => void) {
  const member = shallowRef<BookingMember | null>(null)
  const isUnregistered = ref(false)
  let latest = 0

  async function lookUp(phone: string) {
    // Counted before the length check, so deleting a digit also outdates a search still running:
    // its number 1 no longer equals `latest`, now 2.
    const mine = ++latest
    member.value = null
    isUnregistered.value = false
    if (phone.length !== MOBILE_LENGTH) return
    try {
      const found = await findMemberByPhone(dbQuery, phone)
      if (mine !== latest) return
      member.value = found ?? null
      isUnregistered.value = !found
      if (found) onFound(found)
    } catch (error) {
      // Both results stay cleared, so a failed search doesn't pass for an unregistered phone.
      console.error('查询会员失败:', error)
    }
  }

  return { member, isUnregistered, lookUp }
}
