import { defineStore, getActivePinia } from 'pinia'
import { computed, ref } from 'vue'
import type { Id } from '@/common/id'
import type { StoredPermissions } from '@/ui/lib/staff/permissions'

export interface SignedInUser {
  id: Id
  username: string
  name: string
  role: string
  permissions: StoredPermissions
}

const storageKey = 'currentUser'

/** Who is signed in at this window: the state of the store `user`, which the log of a sign-in asks too. */
export const useSignedIn = defineStore('signedIn', () => {
  const userInfo = ref<SignedInUser | null>(null)
  const isLoggedIn = computed(() => userInfo.value !== null)
  const permissions = computed<StoredPermissions>(() => userInfo.value?.permissions ?? [])

  /** Signed in with an initial password, which has to be replaced before anything else. */
  const mustChangePassword = ref(false)

  function setUser(user: SignedInUser | null, { mustChange = false } = {}) {
    userInfo.value = user
    mustChangePassword.value = mustChange
    if (user) localStorage.setItem(storageKey, JSON.stringify(user))
    else localStorage.removeItem(storageKey)
  }

  function lastUser(): SignedInUser | null {
    return JSON.parse(localStorage.getItem(storageKey) ?? 'null')
  }

  return { userInfo, isLoggedIn, permissions, mustChangePassword, setUser, lastUser }
})

/** Nobody is, as long as the stores do not exist. */
export const getCurrentUser = (): SignedInUser | null =>
  getActivePinia() ? useSignedIn().userInfo : null
export const isLoggedIn = (): boolean => getCurrentUser() !== null
export const getCurrentUserId = (): Id | null => getCurrentUser()?.id ?? null
export const getCurrentUserRole = (): string | null => getCurrentUser()?.role ?? null
export const getCurrentOperatorId = getCurrentUserId
export const getCurrentOperatorName = (): string | null => getCurrentUser()?.name ?? null
