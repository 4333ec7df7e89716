const hex = (bytes: Uint8Array) =>
  Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('')

async function sha256(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text))
  return hex(new Uint8Array(digest))
}

export async function hashPassword(password: string): Promise<string> {
  const salt = hex(crypto.getRandomValues(new Uint8Array(16)))
  return `s2$${salt}$${await sha256(salt + password)}`
}

/** Accounts from before salted hashes still verify, and ask for a new hash. */
export async function verifyPassword(
  password: string,
  stored: string | null | undefined,
): Promise<{ valid: boolean; needUpgrade: boolean }> {
  if (!stored) return { valid: false, needUpgrade: false }
  if (stored.startsWith('s2$')) {
    const [, salt, digest] = stored.split('$')
    const valid = !!salt && !!digest && (await sha256(salt + password)) === digest
    return { valid, needUpgrade: false }
  }
  const valid = (await sha256(password)) === stored
  return { valid, needUpgrade: valid }
}
