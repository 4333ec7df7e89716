import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { basename, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { get, getDbPath, init, query, run } from '@/host/db'
import { openConnection } from '@/host/db/connection'
import { backupHandlers as channels } from '@/host/ipc/backup'
import { openTestStore } from '@/testing/database'

for (const method of ['log', 'info', 'warn', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation(() => {})
}

let store: ReturnType<typeof openTestStore>
beforeEach(() => void (store = openTestStore()))
afterEach(() => store.remove())

const sell = (orderNo: string) =>
  run("INSERT INTO orders (order_no, status) VALUES (?, 'completed')", [orderNo])
const sales = () =>
  query<{ order_no: string }>('SELECT order_no FROM orders ORDER BY id').map((row) => row.order_no)
const inBackups = (name: string) => join(store.dataDir, 'backups', name)

async function backupOf(kind: 'create' | 'createSql'): Promise<string> {
  const reply = await channels[`backup:${kind}`]()
  if (!reply.success) throw new Error(reply.message)
  return reply.data.filePath
}

const roads = [
  ['create', 'restore', '数据恢复成功，请重启应用使更改生效'],
  ['createSql', 'restoreSql', '数据恢复成功，数据库结构已自动追平到当前版本，请重启应用使更改生效'],
] as const

test.each(roads)(
  '%s and %s bring the store back, and keep what it was',
  async (kind, way, message) => {
    sell('before')
    const backup = await backupOf(kind)
    sell('after')
    const reply = await channels[`backup:${way}`](backup)
    expect(reply).toMatchObject({
      success: true,
      message,
      data: { restoredFrom: basename(backup) },
    })

    expect(() => sell('too late')).toThrow('数据库已关闭，请重启应用')
    expect(await channels[`backup:${way}`](backup)).toMatchObject({
      error: 'PRE_RESTORE_BACKUP_FAILED',
    })
    expect(readdirSync(join(store.dataDir, 'database'))).toEqual(['mensaro.db'])
    init()
    expect(sales()).toEqual(['before'])

    const { autoBackupPath } = reply.data as { autoBackupPath: string }
    expect(await channels['backup:restore'](autoBackupPath)).toMatchObject({ success: true })
    init()
    expect(sales()).toEqual(['before', 'after'])
  },
)

test('no sale slips in between the safety copy and the restore', async () => {
  const backup = await backupOf('create')
  const restored = channels['backup:restore'](backup)
  let sold = 0
  const selling = setInterval(() => {
    try {
      sell(`S${sold}`)
      sold++
    } catch {
      // Refused, and told so to the cashier.
    }
  })
  const reply = await restored
  clearInterval(selling)
  const copy = openConnection(reply.data!.autoBackupPath!)
  expect(copy.prepare('SELECT COUNT(*) AS n FROM orders').get()).toEqual({ n: sold })
  copy.close()
})

test.each([
  ['create', 'restore', 'CURRENT_DB_NOT_WRITABLE'],
  ['createSql', 'restoreSql', 'DELETE_DB_FAILED'],
] as const)(
  'a store that another program has open stays, and goes on',
  async (kind, way, error) => {
    const backup = await backupOf(kind)
    const other = openConnection(getDbPath())
    other.prepare('SELECT * FROM orders').all()
    expect(await channels[`backup:${way}`](backup)).toMatchObject({ success: false, error })
    other.close()
    expect(readdirSync(inBackups(''))).toEqual([basename(backup)])
    sell('next')
    expect(sales()).toEqual(['next'])
  },
)

const brokenFiles: [string, (path: string) => void, 'restore' | 'restoreSql', string][] = [
  ['a cut-off snapshot', (path) => truncateSync(path, 200_000), 'restore', 'RESTORE_CORRUPT'],
  [
    'a damaged snapshot',
    (path) => writeFileSync(path, readFileSync(path).fill(7, 8192, 90_000)),
    'restore',
    'RESTORE_CORRUPT',
  ],
  ['a database without tables', emptyDatabase, 'restore', 'RESTORE_FAILED'],
  ['a foreign database', foreignDatabase, 'restore', 'RESTORE_FAILED'],
  [
    'a snapshot that the disk cannot take',
    () => mkdirSync(`${getDbPath()}.new`),
    'restore',
    'RESTORE_FAILED',
  ],
  ['only comments', (path) => writeFileSync(path, '-- hello'), 'restoreSql', 'SQL_EXEC_FAILED'],
  [
    'a foreign script',
    (path) => writeFileSync(path, 'CREATE TABLE pizzas (name TEXT)'),
    'restoreSql',
    'SQL_EXEC_FAILED',
  ],
]

function emptyDatabase(path: string): void {
  rmSync(path)
  openConnection(path).close()
}

function foreignDatabase(path: string): void {
  rmSync(path)
  const db = openConnection(path)
  db.exec('CREATE TABLE orders (pizza TEXT); CREATE TABLE employees (name TEXT)')
  db.close()
}

test.each(brokenFiles)('%s costs the store nothing', async (_, breakIt, way, error) => {
  const path = await backupOf('create')
  breakIt(path)
  const reply = await channels[`backup:${way}`](path)
  expect(reply).toMatchObject({ success: false, error: expect.stringContaining(error) })
  rmSync(`${getDbPath()}.new`, { recursive: true, force: true })
  expect(readdirSync(inBackups(''))).toEqual([basename(path)])
  expect(readdirSync(join(store.dataDir, 'database')).join()).not.toContain('new')
  sell('next')
  expect(sales()).toEqual(['next'])
})

test.each([
  ['the schema', 4096, 100_000],
  ['the rows', 500_000, 600_000],
])('a store with damage in %s can be restored', async (_, from, to) => {
  sell('saved')
  const backup = await backupOf('create')
  store.db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  writeFileSync(getDbPath(), readFileSync(getDbPath()).fill(7, from, to))
  expect(await channels['backup:create']()).toMatchObject({ error: 'COPY_FAILED' })
  expect(await channels['backup:restore'](backup)).toMatchObject({ success: true })
  init()
  expect(sales()).toEqual(['saved'])
})

test('what is no backup is refused before anything happens', async () => {
  const backup = await backupOf('create')
  const outside = join(store.dataDir, 'backups2', 'copy.db')
  mkdirSync(join(store.dataDir, 'backups2'))
  copyFileSync(backup, outside)
  writeFileSync(inBackups('empty.db'), '')
  writeFileSync(inBackups('blank.sql'), ' \n')
  writeFileSync(inBackups('text.db'), 'SQLite format 4 and more')
  const before = readdirSync(join(store.dataDir, 'backups'))
  for (const [way, path, error] of [
    ['restore', outside, 'INVALID_PATH'],
    ['restore', `${inBackups('')}/../backups2/copy.db`, 'INVALID_PATH'],
    ['restore', undefined, 'INVALID_PATH'],
    ['restore', inBackups('none.db'), 'BACKUP_FILE_NOT_FOUND'],
    ['restore', inBackups('empty.db'), 'BACKUP_FILE_EMPTY'],
    ['restore', inBackups('text.db'), 'BACKUP_NOT_SQLITE'],
    ['restore', inBackups(''), 'BACKUP_NOT_SQLITE'],
    ['restoreSql', outside, 'INVALID_PATH'],
    ['restoreSql', inBackups('blank.sql'), 'BACKUP_FILE_EMPTY'],
  ] as const) {
    expect(await channels[`backup:${way}`](path!), path).toMatchObject({ success: false, error })
  }
  expect(readdirSync(join(store.dataDir, 'backups'))).toEqual(before)
  sell('next')
})

test('an older dump is brought up to date', async () => {
  run("DELETE FROM migrations WHERE name = '005_add_print_history'")
  run('DROP TABLE print_history')
  run('ALTER TABLE order_items DROP COLUMN paid_amount')
  const backup = await backupOf('createSql')
  expect(await channels['backup:restoreSql'](backup)).toMatchObject({ success: true })
  const db = openConnection(getDbPath())
  expect(db.prepare('SELECT COUNT(*) AS n FROM print_history').get()).toEqual({ n: 0 })
  expect(db.prepare('SELECT COUNT(paid_amount) AS n FROM order_items').get()).toEqual({ n: 0 })
  db.close()
})

test('a store whose file has gone can be restored from a dump', async () => {
  sell('saved')
  const backup = await backupOf('createSql')
  rmSync(getDbPath())
  expect(await channels['backup:restoreSql'](backup)).toMatchObject({ success: true })
  init()
  expect(get('SELECT order_no FROM orders')).toEqual({ order_no: 'saved' })
  expect(existsSync(`${getDbPath()}.new`)).toBe(false)
})

test.each([
  ['create', 'restore', '', '1900000000000000003'],
  ['createSql', 'restoreSql', '', '1900000000000000003'],
  ['create', 'restore', 'another till', '1900000000001000002'],
  ['createSql', 'restoreSql', 'no file', '1900000000001000002'],
] as const)(
  "after %s and %s (%s) a chain's store hands out no id that head office has filed",
  async (kind, way, live, nextId) => {
    const addDish = () => run("INSERT INTO dishes (name, price) VALUES ('菜', 1)").lastInsertRowid
    run("INSERT INTO sync_config (key, value) VALUES ('storeId', '42'), ('deviceId', 'till')")
    run("INSERT INTO dishes (id, name, price) VALUES (1900000000000000001, '菜', 1)")
    const backup = await backupOf(kind)
    run('DELETE FROM dishes WHERE id = ?', [addDish()])
    sell('filed')
    if (live === 'another till')
      run("UPDATE sync_config SET value = 'other' WHERE key = 'deviceId'")
    if (live === 'no file') rmSync(getDbPath())

    expect(await channels[`backup:${way}`](backup)).toMatchObject({ success: true })
    init()
    expect([addDish(), sell('new').lastInsertRowid]).toEqual([nextId, live ? 1_000_001 : 2])
  },
)
