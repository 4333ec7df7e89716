import { createHash } from 'node:crypto'
import { expect, test } from 'vitest'
import { hashPassword, verifyPassword } from './password'

const sha256 = (text: string) => createHash('sha256').update(text).digest('hex')

test('a new hash is salted anew and verifies only its own password', async () => {
  const stored = await hashPassword('密码 123')
  const [, salt, digest] = stored.match(/^s2\$([0-9a-f]{32})\$([0-9a-f]{64})$/) ?? []
  expect(digest).toBe(sha256(`${salt}密码 123`))
  expect(await hashPassword('密码 123')).not.toBe(stored)
  expect(await verifyPassword('密码 123', stored)).toEqual({ valid: true, needUpgrade: false })
  expect(await verifyPassword('密码 124', stored)).toEqual({ valid: false, needUpgrade: false })
})

test.each([
  ['an unsalted digest', sha256('secret'), true],
  ['an upper-case digest', sha256('secret').toUpperCase(), false],
  ['a salt without digest', 's2$0123456789abcdef0123456789abcdef$', false],
  ['a digest without salt', `s2$$${sha256('secret')}`, false],
  ['nothing', '', false],
])('against %s', async (_what, stored, valid) => {
  expect(await verifyPassword('secret', stored)).toEqual({ valid, needUpgrade: valid })
})
