import { setImmediate } from 'node:timers/promises'
import { expect, test, vi } from 'vitest'
import { initialAdminPassword, initialPasswordDigests, plainDigest } from './initialPasswords'

test('a random password is shown once, on the terminal and never in the log', async () => {
  vi.stubEnv('MENSARO_ADMIN_PASSWORD', 'short')
  vi.stubEnv('DISPLAY', '')
  vi.stubEnv('WAYLAND_DISPLAY', '')
  const logged = vi.spyOn(console, 'error')
  const shown: unknown[] = []
  vi.spyOn(process.stdout, 'write').mockImplementation((text) => Boolean(shown.push(text)))
  const password = initialAdminPassword()
  expect(initialAdminPassword()).toBe(password)
  await setImmediate()
  vi.mocked(process.stdout.write).mockRestore()

  expect(password.length).toBeGreaterThanOrEqual(12)
  expect(shown).toEqual([expect.stringContaining(password)])
  expect(logged).not.toHaveBeenCalled()
  expect(initialPasswordDigests()).toEqual([plainDigest(password)])
  vi.unstubAllEnvs()
})
