import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { answerDialogs } from '@/testing/dialogs'
import { fileHandlers } from './fileHandler'

test('a save writes where the user chose, and only real content replaces a file', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-files-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const filePath = join(folder, '菜单.txt')
  const chosen = { success: true, filePath, fileName: '菜单.txt' }
  const save = (content?: unknown) =>
    fileHandlers['file:save']({ defaultPath: join(folder, 'other'), content: content as string })

  answerDialogs(filePath, filePath, filePath, null, filePath)
  expect(await save('米饭')).toEqual(chosen)
  expect(await save('')).toEqual(chosen)
  expect(await save({ length: 1 })).toEqual({ success: false, message: '文件内容必须是文本或字节' })
  expect(await save('面')).toEqual({ success: false, canceled: true })
  expect(readFileSync(filePath, 'utf8')).toBe('米饭')
  expect(await fileHandlers['file:select']()).toEqual(chosen)
})
