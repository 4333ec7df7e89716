import { mkdtempSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'
import { appHandlers } from './app'

const opened = vi.hoisted(() => vi.fn(async () => {}))
vi.mock('@/shell/open', () => ({ openExternal: opened, openFolder: opened }))

test('only web and mail addresses and folders are handed to the system', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const openExternal = appHandlers['shell:openExternal']
  expect(await openExternal('FILE:///etc/passwd')).toEqual({
    success: false,
    error: '不允许的链接协议: file:',
  })
  expect(await openExternal('不是地址')).toMatchObject({ success: false, error: 'Invalid URL' })

  const folder = mkdtempSync(join(tmpdir(), 'mensaro-open-'))
  const file = join(folder, 'run.sh')
  writeFileSync(file, '')
  const openPath = appHandlers['shell:openPath']
  for (const path of [file, join(file, 'below'), 'a\0b']) {
    expect(await openPath(path)).toEqual({ success: false, error: '文件夹不存在' })
  }
  expect(opened).not.toHaveBeenCalled()

  expect(await openPath(folder)).toEqual({ success: true })
  expect(await openExternal('https://example.com/菜?a=1')).toEqual({ success: true })
  expect(opened.mock.calls).toEqual([[folder], ['https://example.com/%E8%8F%9C?a=1']])
})
