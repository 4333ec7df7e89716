const storageKey = 'mensaro.login.remember'

export function rememberUser(username: string | null) {
  if (username) localStorage.setItem(storageKey, JSON.stringify({ u: username }))
  else localStorage.removeItem(storageKey)
}

export function rememberedUser(): string {
  const stored = localStorage.getItem(storageKey)
  if (!stored) return ''
  try {
    const { u: username, p: password } = JSON.parse(stored) as { u?: string; p?: string }
    // Entries of older versions hold the password too, in the clear.
    if (password !== undefined) rememberUser(username ?? null)
    return username ?? ''
  } catch (error) {
    console.warn('读取记住的登录信息失败:', error)
    rememberUser(null)
    return ''
  }
}
