import { createHash, randomInt } from 'node:crypto'
import { showSecret } from '@/shell/dialogs'
import { hasDisplay } from '@/shell/hasDisplay'

/** Sign-in refuses shorter passwords. */
const setting = (name: string): string | undefined => {
  const value = process.env[name] ?? ''
  return value.length >= 6 ? value : undefined
}

let generated: string | undefined

// Without the characters that are easily read as others.
const alphabet = 'abcdefghijkmnpqrstuvwxyz23456789'

function generate(): string {
  const password = Array.from({ length: 12 }, () => alphabet[randomInt(alphabet.length)]).join('')
  const show = () =>
    showSecret(
      '管理员初始密码',
      `账号：admin\n密码：${password}\n\n请记下此密码，它只显示这一次。首次登录后需要修改。`,
    )
  // A box that waits to be closed must not hold up the till's window, which would give up. On a
  // terminal the long log of a new store's migrations comes first, so as not to bury it.
  if (hasDisplay()) show()
  else setImmediate(show)
  return password
}

/** The installation's password for "admin", or a random one that is shown once. */
export const initialAdminPassword = (): string =>
  setting('MENSARO_ADMIN_PASSWORD') ?? (generated ??= generate())

/** The digest under which a seeded account keeps its password until the first sign-in. */
export const plainDigest = (password: string): string =>
  createHash('sha256').update(password).digest('hex')

/** Digests of the initial passwords that this process knows. */
export const initialPasswordDigests = (): string[] =>
  [setting('MENSARO_ADMIN_PASSWORD') ?? generated, setting('MENSARO_CASHIER_PASSWORD')]
    .filter((password) => password !== undefined)
    .map(plainDigest)
