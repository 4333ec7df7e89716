import { afterEach, expect, test, vi } from 'vitest'
import { answerDialogs } from '../testing/dialogs'
import { showMessageBox, showOpenDialog, showSaveDialog } from './dialogs'

afterEach(() => vi.restoreAllMocks())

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
