import { defineStore, storeToRefs } from 'pinia'
import { useSignedIn } from './signedIn'
import { checkLogin, login, logout } from './signIn'

export * from './signedIn'

export const useUserStore = defineStore('user', () => {
  const signedIn = useSignedIn()
  return { ...storeToRefs(signedIn), setUser: signedIn.setUser, login, logout, checkLogin }
})
