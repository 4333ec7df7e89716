import {
  copyFileSync,
  existsSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { openConnection } from '@/host/db/connection'
import { backupHandlers as channels } from '@/host/ipc/backup'
import { removeWithCompanions } from '@/host/utils/writeWhole'
import { openTestStore } from '@/testing/database'
import { answerDialogs } from '@/testing/dialogs'
import { getBackupDir, removeLeftovers } from './files'

for (const method of ['log', 'info', 'warn', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation(() => {})
}

// As on Windows, where a copy keeps its source's time.
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>()
  return {
    ...fs,
    async copyFile(source: string, copy: string) {
      await fs.copyFile(source, copy)
      const { atime, mtime } = await fs.stat(source)
      await fs.utimes(copy, atime, mtime)
    },
  }
})

let store: ReturnType<typeof openTestStore>
let elsewhere: string
beforeAll(() => {
  store = openTestStore()
  elsewhere = join(store.dataDir, 'copy.db')
})
afterAll(() => store.remove())

test('backups are made, listed, exported, imported and deleted', async () => {
  const made = await channels['backup:create']()
  expect(made).toMatchObject({
    success: true,
    message: '备份成功',
    data: { storeName: '我的餐厅' },
  })
  const { fileName, filePath } = made.data!
  expect(fileName).toMatch(/^我的餐厅_v[\d.]+_\d{8}_\d{6}_\d{13}\.db$/)

  answerDialogs(elsewhere, elsewhere)
  expect(await channels['backup:export'](filePath)).toMatchObject({
    message: '导出成功',
    data: { filePath: elsewhere, fileName: 'copy.db', fileSize: made.data!.size },
  })
  expect(readFileSync(elsewhere).equals(readFileSync(filePath))).toBe(true)

  utimesSync(elsewhere, 0, 0)
  const imported = await channels['backup:import']()
  expect(console.error).toHaveBeenLastCalledWith(`[对话框] 选择备份文件\n${getBackupDir()}`)
  expect(imported.data).toMatchObject({
    fileName: expect.stringMatching(/^我的餐厅_v[\d.]+_导入_\d{8}_\d{6}_\d{13}_copy\.db$/),
    formatLabel: '快速备份',
  })

  writeFileSync(join(store.dataDir, 'backups', 'notes.txt'), '')
  expect(channels['backup:list']().data.map((backup) => backup.fileName)).toEqual([
    imported.data!.fileName,
    fileName,
  ])
  expect(await channels['backup:delete'](filePath)).toMatchObject({
    message: '删除成功',
    data: { fileName },
  })
  expect(existsSync(filePath)).toBe(false)
})

test('an import can be imported again and again, and keeps the end of its name', async () => {
  const { data } = await channels['autoBackup:trigger']('daily')
  let path = data!.filePath
  for (let generation = 0; generation < 8; generation++) {
    answerDialogs(path)
    const reply = await channels['backup:import']()
    expect(reply).toMatchObject({ success: true })
    path = reply.data!.filePath
  }
  expect(path.endsWith(data!.fileName.replace(/^.*_daily/, '_daily'))).toBe(true)
  for (const { filePath } of channels['backup:list']().data)
    await channels['backup:delete'](filePath)
})

test("the import of a dead till's own file has the sales that lay beside it", async () => {
  store.db.exec("INSERT INTO orders (order_no) VALUES ('last')")
  for (const part of ['', '-wal', '-shm']) copyFileSync(store.db.name + part, elsewhere + part)
  answerDialogs(elsewhere)
  const { data } = await channels['backup:import']()
  const copy = openConnection(data!.filePath)
  expect(copy.prepare('SELECT order_no FROM orders').all()).toEqual([{ order_no: 'last' }])
  copy.close()
  await channels['backup:delete'](data!.filePath)
  await removeWithCompanions(elsewhere)
})

test('files outside the backup folder are neither deleted nor exported', async () => {
  writeFileSync(elsewhere, '')
  for (const [reply, error] of [
    [channels['backup:delete'](elsewhere), 'INVALID_PATH'],
    [channels['backup:delete'](`${elsewhere}x`), 'FILE_NOT_FOUND'],
    [channels['backup:delete'](join(store.dataDir, 'backups')), 'UNKNOWN_ERROR'],
    [channels['backup:export'](store.db.name), 'INVALID_PATH'],
  ] as const) {
    expect(await reply).toMatchObject({ success: false, error })
  }
  expect(existsSync(elsewhere)).toBe(true)
  for (const [chosen, error] of [
    [null, 'CANCELLED'],
    [elsewhere, 'FILE_EMPTY'],
  ] as const) {
    answerDialogs(chosen)
    expect(await channels['backup:import']()).toMatchObject({ success: false, error })
  }
})

test.each(['create', 'createSql'] as const)(
  'what %s has only begun is not listed, and the next start removes it',
  async (kind) => {
    store.db.exec('CREATE TABLE IF NOT EXISTS ballast AS SELECT zeroblob(9000000)')
    const files = () => readdirSync(getBackupDir())
    const listed = () => channels['backup:list']().data.length
    const before = { files: files(), listed: listed() }
    const making = channels[`backup:${kind}`]()
    while (files().length === before.files.length) await new Promise(setImmediate)
    const begun = files().filter((name) => !before.files.includes(name))
    expect(listed()).toBe(before.listed)
    const { data } = await making

    for (const name of begun) writeFileSync(join(getBackupDir(), name), 'cut off')
    await removeLeftovers()
    expect(files().sort()).toEqual([...before.files, data!.fileName].sort())
  },
)

test.each(['店'.repeat(66), `A${'🍜'.repeat(66)}`])(
  'a store called %s has backups',
  async (name) => {
    store.db.prepare("UPDATE settings SET value = ? WHERE key = 'store_name'").run(name)
    const { data } = await channels['autoBackup:trigger']('daily')
    expect(channels['backup:list']().data[0].fileName).toBe(data?.fileName)
  },
)
