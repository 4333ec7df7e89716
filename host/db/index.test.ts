import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { openTestStore } from '@/testing/database'
import * as database from '.'
import { openConnection } from './connection'
import { quickCheck } from './snapshot'

const lines: unknown[][] = []
for (const method of ['log', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation((...values) => void lines.push(values))
}
const logged = () => JSON.stringify(lines)
afterEach(() => void (lines.length = 0))

let store: ReturnType<typeof openTestStore>

beforeAll(async () => {
  await expect(database.backup('nowhere.db')).rejects.toThrow('数据库未初始化')
  vi.stubEnv('DB_VERBOSE', 'true')
  store = openTestStore()
})
afterAll(() => {
  vi.unstubAllEnvs()
  store.remove()
})

const dishes = () => database.query<{ name: string }>('SELECT name FROM dishes').map((d) => d.name)

test('a list of statements is written as a whole or not at all', () => {
  const insert = { sql: "INSERT INTO dishes (id, name, price) VALUES (?, '米饭', 2)", params: [1] }
  const soldOut = { sql: 'UPDATE dishes SET stock = stock - 1 WHERE stock > 0', minChanges: 1 }
  for (const [failing, message] of [
    [{ ...soldOut, errorMessage: '库存不足' }, '库存不足'],
    [{ ...soldOut, errorMessage: '' }, '条件更新未生效（影响行数 0，要求至少 1）'],
    [{ sql: 'SELECT 1', minChanges: 1 }, '条件更新未生效（影响行数 0，要求至少 1）'],
    [insert, 'UNIQUE constraint failed: dishes.id'],
  ] as const) {
    expect(() =>
      database.transaction([insert, { ...failing }, { sql: 'DROP TABLE dishes' }]),
    ).toThrow(message)
    expect(dishes()).toEqual([])
  }
  database.transaction([insert, { ...soldOut, minChanges: 0 }, { ...soldOut, minChanges: null }])
  expect(dishes()).toEqual(['米饭'])
})

test('no password hash or key reaches the log, and no bound value the log of statements', () => {
  const secrets = ['s2$salt$hash', 'ab'.repeat(32), '{"yly_client_secret":"key"}']
  expect(() =>
    database.transaction([
      {
        sql: 'INSERT INTO employees (username, name, phone, no) VALUES (?, ?, ?, ?)',
        params: [...secrets, 7],
      },
    ]),
  ).toThrow()
  expect(lines).toContainEqual(['[Transaction] Params:', ['***', '***', '***', 7]])
  database.query('SELECT ?', ['bound value'])
  expect(lines).toContainEqual(['[DB-SQL] SELECT ?'])
  for (const secret of [...secrets, 'bound value']) expect(logged()).not.toContain(secret)
})

test('a backup shows one moment of a store that goes on selling, and damage is found out', async () => {
  database.run("INSERT INTO dish_tags (name, color) VALUES ('x', printf('%.*c', 9000000, 'x'))")
  const copy = join(store.dataDir, 'copy.db')
  store.db.exec('CREATE TABLE sales (id); CREATE TABLE payments (id)')
  const sale = ['sales', 'payments'].map((table) => ({ sql: `INSERT INTO ${table} VALUES (1)` }))
  const selling = setInterval(() => database.transaction(sale))
  expect(await database.backup(copy)).toBe(copy)
  clearInterval(selling)
  expect(existsSync(`${copy}-wal`)).toBe(false)
  const db = openConnection(copy)
  const { sales, payments } = db
    .prepare('SELECT (SELECT COUNT(*) FROM sales) AS sales, COUNT(*) AS payments FROM payments')
    .get()!
  expect(sales).toBe(payments)
  db.close()

  const bytes = readFileSync(copy)
  writeFileSync(copy, bytes.fill(7, 8192, 40000))
  expect(await quickCheck(copy)).not.toBe('ok')
  writeFileSync(copy, 'no database at all, only some text')
  await expect(quickCheck(copy)).rejects.toThrow('file is not a database')
})

test('after closing, every statement fails, and closing again does no harm', () => {
  database.close()
  database.close()
  expect(() => database.query('SELECT 1')).toThrow()
})

test('a store that turns out damaged once it is open is closed again', () => {
  const { name } = store.db
  const db = openConnection(name)
  const pages = db
    .prepare("SELECT rootpage FROM sqlite_master WHERE tbl_name = 'migrations'")
    .all<{ rootpage: number }>()
  db.close()
  const bytes = readFileSync(name)
  for (const { rootpage } of pages) bytes.fill(7, (rootpage - 1) * 4096, rootpage * 4096)
  writeFileSync(name, bytes)
  expect(() => database.init()).toThrow('database disk image is malformed')
  expect(database.getDb().open).toBe(false)
})
