import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import iconv from 'iconv-lite'
import { expect, onTestFinished, test } from 'vitest'
import { printWithThermalPrinter } from './thermalPrinter'

test('a USB printer is written to where its device file is, and none is made', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-test-'))
  onTestFinished(() => rmSync(folder, { recursive: true }))
  const path = join(folder, 'lp0')
  const print = () => printWithThermalPrinter('牛肉面', { type: 'usb', path })
  await expect(print()).rejects.toThrow('打印机连接失败')
  writeFileSync(path, '')
  await print()
  expect(iconv.decode(readFileSync(path), 'gb18030')).toContain('牛肉面')
})
