import { spawn } from 'node:child_process'
import { afterEach, expect, test, vi } from 'vitest'
import { openExternal, openFolder } from './open'

vi.mock('node:child_process', () => ({
  spawn: vi.fn(() => ({
    once: (event: string, done: () => void) => event === 'spawn' && done(),
    unref() {},
  })),
}))
vi.mock(
  'node:path',
  async (importOriginal) => (await importOriginal<typeof import('node:path')>()).win32,
)

const { platform } = process
afterEach(() => void Object.defineProperty(process, 'platform', { value: platform }))

test.each([
  [openFolder, 'C:\\mensaro/speech', 'explorer.exe', ['C:\\mensaro\\speech']],
  [
    openExternal,
    'https://example.com/?a=1&b=2',
    'rundll32.exe',
    ['url.dll,FileProtocolHandler', 'https://example.com/?a=1&b=2'],
  ],
])('on Windows, %o hands over %s', async (open, target, program, args) => {
  Object.defineProperty(process, 'platform', { value: 'win32' })
  await open(target)
  expect(spawn).toHaveBeenLastCalledWith(program, args, expect.anything())
})
