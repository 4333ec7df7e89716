import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import type * as Keyring from '@napi-rs/keyring'
import { isProtected, protectedPrefix } from '@/common/protectedText'
import { userDataDir } from './paths'

const KEY_LENGTH = 32

/** The key in the system's per-user storage; undefined where there is none. */
function storedKey(): Buffer | undefined {
  try {
    const { Entry } = createRequire(import.meta.url)('@napi-rs/keyring') as typeof Keyring
    // Linux' other store, the kernel's, forgets everything when the computer restarts.
    const entry = new Entry('mensaro-management-system', userDataDir(), {
      linux: { store: 'secret-service' },
    })
    const secret = entry.getSecret()
    if (secret) return Buffer.from(secret)
    const key = randomBytes(KEY_LENGTH)
    entry.setSecret(key)
    return key
  } catch {
    return undefined
  }
}

/** The key in a file that only its user can read. */
function keyFromFile(): Buffer {
  const file = join(userDataDir(), 'data.key')
  try {
    return readFileSync(file)
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const key = randomBytes(KEY_LENGTH)
    mkdirSync(userDataDir(), { recursive: true })
    writeFileSync(file, key, { mode: 0o600, flag: 'wx' })
    return key
  }
}

let keys: { stored?: Buffer; file?: Buffer } | undefined

/** Both keys are tried: the system's storage may be there in one session and not in the next. */
function* knownKeys(): Generator<Buffer> {
  keys ??= { stored: storedKey() }
  if (keys.stored) yield keys.stored
  yield (keys.file ??= keyFromFile())
}

/** Encrypts a short text so that only the signed-in system user can read it; empty stays empty. */
export function protectText(text: string): string {
  if (!text) return ''
  const [key] = knownKeys()
  const nonce = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', key, nonce)
  const encrypted = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()])
  return protectedPrefix + Buffer.concat([nonce, cipher.getAuthTag(), encrypted]).toString('base64')
}

/**
 * The plain text; a text that was never protected comes back as it is. Null for one that this user
 * cannot decrypt, such as after the database moved to another computer.
 */
export function unprotectText(text: string): string | null {
  if (!isProtected(text)) return text
  const data = Buffer.from(text.slice(protectedPrefix.length), 'base64')
  for (const key of knownKeys()) {
    try {
      const decipher = createDecipheriv('aes-256-gcm', key, data.subarray(0, 12))
      decipher.setAuthTag(data.subarray(12, 28))
      return decipher.update(data.subarray(28), undefined, 'utf8') + decipher.final('utf8')
    } catch {
      // Another key may have protected it.
    }
  }
  return null
}
