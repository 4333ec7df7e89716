import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { appHandlers } from '@/host/ipc/app'
import { appLogPath, startAppLog } from './appLog'
import { createLogger } from './log'

const folder = mkdtempSync(join(tmpdir(), 'mensaro-log-'))
beforeAll(() => {
  vi.stubEnv('MENSARO_DATA_DIR', folder)
  for (const level of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockReturnValue()
})
afterAll(() => rmSync(folder, { recursive: true }))

test('records carry level and time once, and keep what errors say', () => {
  writeFileSync(appLogPath(), 'an earlier run\n')
  startAppLog()
  const log = createLogger('Backup')
  log.info('not in a packaged build')
  log.warn('late', { minutes: 5 })
  const loop: Record<string, unknown> = {}
  loop.self = loop
  console.error('failed:', { error: new Error('disk') }, loop)

  const lines = readFileSync(appLogPath(), 'utf8').replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, 'TIME')
  expect(lines).toMatch(
    /^an earlier run\n\[LOG TIME\] === Application Started === \{.*"shell":".*\}\n/,
  )
  expect(lines).toContain('}\n[WARN TIME] [WARN] [TIME] [Backup] late {\n  "minutes": 5\n}\n[ERROR')
  expect(lines).toContain('[ERROR TIME] failed: {\n  "error": {\n    "message": "disk"')
  expect(lines).toMatch(/\[object Object\]\n$/)
})

test.each([
  [5000, 4, '一\n二\n三\n'],
  [2, 2, '三\n'],
  ['2 lines', 2, '三\n'],
  [undefined, 4, '一\n二\n三\n'],
  [0, 4, '一\n二\n三\n'],
  [-3, 1, ''],
])('the last %s lines of three', async (limit, returnedLines, content) => {
  writeFileSync(appLogPath(), '一\n二\n三\n')
  expect(await appHandlers['app:readLog'](limit)).toEqual({
    success: true,
    content,
    totalLines: 4,
    returnedLines,
  })
})

test('a long log gives 20,000 lines at most, and is counted whole', async () => {
  writeFileSync(appLogPath(), '菜单\n'.repeat(400_000))
  const reply = await appHandlers['app:readLog'](50_000)
  expect(reply).toMatchObject({ totalLines: 400_001, returnedLines: 20_000 })
  expect(reply.success && reply.content).toBe('菜单\n'.repeat(19_999))
})
