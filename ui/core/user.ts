/*
 * Holds the signed-in user in a Pinia store and mirrors each change made through `setUser` to
 * localStorage. The functions at the end read the store, not the stored copy, so that code outside
 * components can ask too.
 */
import { defineStore } from 'pinia'
import { computed, ref } from 'vue'
import type { Id } from '../../common/id'
import type { StoredPermissions } from '../lib/permissions'

export interface SignedInUser {
  id: Id
  username: string
  name: string
  role: string
  permissions: StoredPermissions
}

const storageKey = 'currentUser'

/** Who is signed in at this window; signing in and out stands in `signIn.ts`. */
export const useUserStore = defineStore('user', () => {
  const userInfo = ref<SignedInUser | null>(null)
  const isLoggedIn = computed(() => userInfo.value !== null)
  const permissions = computed<StoredPermissions>(() => userInfo.value?.permissions ?? [])

  // Null signs out and removes the stored entry. Assigning `userInfo` directly would leave that
  // entry as it was.
  function setUser(user: SignedInUser | null) {
    userInfo.value = user
    if (user) localStorage.setItem(storageKey, JSON.stringify(user))
    else localStorage.removeItem(storageKey)
  }

  return { userInfo, isLoggedIn, permissions, setUser }
})

/**
 * Fetches the store on each call, so importing this module needs no active Pinia yet; calling
 * does.
 */
export const getCurrentUser = (): SignedInUser | null => useUserStore().userInfo
export const isLoggedIn = (): boolean => getCurrentUser() !== null
export const getCurrentUserId = (): Id | null => getCurrentUser()?.id ?? null
export const getCurrentUserRole = (): string | null => getCurrentUser()?.role ?? null
export const getCurrentOperatorId = getCurrentUserId
export const getCurrentOperatorName = (): string | null => getCurrentUser()?.name ?? null
