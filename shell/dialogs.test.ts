import { chmodSync, mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { answerDialogs } from '@/testing/dialogs'
import { showMessageBox, showOpenDialog, showSaveDialog, showSecret } from './dialogs'

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

test('dialogs without a display are written to the terminal and take the given answers', async () => {
  const terminal = vi.spyOn(console, 'error').mockReturnValue()
  const box = {
    title: '应用错误',
    message: '出错了',
    buttons: ['重启', '继续', '退出'],
    cancelId: 1,
  }

  answerDialogs('退出', '/tmp/备份.db', null)
  expect(await showMessageBox(box)).toBe(2)
  expect(await showOpenDialog({})).toEqual({ canceled: false, filePaths: ['/tmp/备份.db'] })
  expect(await showSaveDialog({ defaultPath: '备份.db' })).toEqual({ canceled: true, filePath: '' })

  expect(await showMessageBox(box)).toBe(1)
  expect(terminal.mock.calls[0][0]).toContain('应用错误\n出错了')
})

test.runIf(process.platform === 'linux')(
  'a closed box is an answer; one that could not be shown is a failure, and its secret is not lost',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'mensaro-yad-'))
    writeFileSync(join(folder, 'yad'), '#!/bin/sh\nexit $CODE\n')
    chmodSync(join(folder, 'yad'), 0o755)
    vi.stubEnv('PATH', folder)
    vi.stubEnv('DISPLAY', ':0')
    vi.stubEnv('MENSARO_DIALOG_ANSWERS', undefined)
    const box = { title: '应用错误', message: '出错了', buttons: ['重启', '继续'], cancelId: 1 }

    vi.stubEnv('CODE', '252')
    expect(await showMessageBox(box)).toBe(1)

    // What the program says when it can neither open the display nor read its arguments.
    for (const code of ['1', '255']) {
      vi.stubEnv('CODE', code)
      await expect(showMessageBox(box)).rejects.toThrow(code)
      vi.spyOn(console, 'error').mockReturnValue()
      const terminal = vi.spyOn(process.stdout, 'write').mockReturnValue(true)
      showSecret('初始密码', 'kx7')
      expect(terminal.mock.calls.join()).toContain('kx7')
    }
  },
)
