import { spawn, spawnSync } from 'node:child_process'
import { copyFileSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { build } from 'vite'
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest'
import { migratedDatabase } from '@/testing/database'
import { openConnection } from './connection'

const KILLS = 20
const STOCK = 1_000_000

// Inside the project, because the programs look for their packages from where they lie.
const programs = join('dist', `durability-${process.pid}`)
let dataDir: string
let file: string

beforeAll(() =>
  build({
    configFile: false,
    resolve: { tsconfigPaths: true },
    logLevel: 'error',
    build: {
      ssr: true,
      outDir: programs,
      copyPublicDir: false,
      rolldownOptions: { input: ['testing/saleStream.ts', 'testing/restoreOnce.ts'] },
    },
  }),
)
afterAll(() => rmSync(programs, { recursive: true, force: true }))

beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'mensaro-kill-'))
  for (const folder of ['database', 'backups']) mkdirSync(join(dataDir, folder))
  file = join(dataDir, 'database', 'mensaro.db')
})
afterEach(() => rmSync(dataDir, { recursive: true, force: true }))

/** Kills the program that many milliseconds after its first sale, or after it closed the store. */
async function runAndKill(program: string, args: string[], delay: number): Promise<string> {
  const host = spawn(process.execPath, [join(programs, program), ...args], {
    env: { ...process.env, MENSARO_DATA_DIR: dataDir },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  let killing = false
  host.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
    if (killing || !/^(sold|数据库连接已关闭)/m.test(output)) return
    killing = true
    setTimeout(() => host.kill('SIGKILL'), delay)
  })
  await new Promise((resolve) => host.once('close', resolve))
  return output
}

test('killing the host loses no sale that was committed and leaves none half written', async () => {
  const store = migratedDatabase()
  store.exec(`INSERT INTO dishes (id, name, price, stock) VALUES (1, '米饭', 10, ${STOCK})`)
  writeFileSync(file, store.serialize())
  store.close()

  const told: string[] = []
  for (let i = 0; i < KILLS; i++) {
    const output = await runAndKill('saleStream.js', [], Math.random() * 40)
    told.push(...[...output.matchAll(/^sold (\S+)\n/gm)].map(([, orderNo]) => orderNo))
  }

  const db = openConnection(file)
  const orders = db
    .prepare(
      `SELECT order_no,
            (SELECT COUNT(*) FROM order_items WHERE order_id = orders.id) AS lines,
            (SELECT COUNT(*) FROM payment_transactions WHERE order_no = orders.order_no) AS payments
          FROM orders`,
    )
    .all<{ order_no: string; lines: number; payments: number }>()
  expect(orders.filter(({ lines, payments }) => lines !== 3 || payments !== 1)).toEqual([])
  expect(db.prepare('SELECT stock FROM dishes').get()).toEqual({
    stock: STOCK - 3 * orders.length,
  })
  const kept = new Set(orders.map(({ order_no }) => order_no))
  expect(told.length).toBeGreaterThanOrEqual(KILLS)
  expect(told.filter((orderNo) => !kept.has(orderNo))).toEqual([])
  expect(db.pragma('quick_check')).toBe('ok')
  db.close()
}, 60_000)

test('killing the host during a restore leaves the old store or the new one', async () => {
  const ORDERS = 20_000
  const backups = ['a', 'b'].map((mark) => {
    const store = migratedDatabase()
    store.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${ORDERS})
      INSERT INTO orders (order_no, status) SELECT '${mark}' || i, '${mark}' FROM n`)
    const backup = join(dataDir, 'backups', `${mark}.db`)
    writeFileSync(backup, store.serialize())
    store.close()
    return backup
  })
  copyFileSync(backups[0], file)

  for (let delay = 0; delay < 1500; delay += 100) {
    await runAndKill('restoreOnce.js', [backups[(delay / 100) % 2]], delay)
    const db = openConnection(file)
    expect(db.prepare('SELECT COUNT(*) AS n FROM orders GROUP BY status').all()).toEqual([
      { n: ORDERS },
    ])
    expect(db.pragma('quick_check')).toBe('ok')
    db.close()
  }
}, 180_000)

test.skipIf(process.platform === 'win32')(
  'a disk that fills while an older snapshot is brought up to date leaves the old store',
  () => {
    const store = migratedDatabase()
    store.exec("INSERT INTO orders (order_no, status) VALUES ('mine', 'completed')")
    writeFileSync(file, store.serialize())
    store.exec(`DELETE FROM orders; DROP TABLE print_history;
      DELETE FROM migrations WHERE name = '005_add_print_history';
      CREATE TABLE ballast AS SELECT zeroblob(1000000); VACUUM`)
    const backup = join(dataDir, 'backups', 'older.db')
    writeFileSync(backup, store.serialize())
    store.close()

    // No file can grow beyond the size of the backup.
    const limited = `ulimit -f ${statSync(backup).size / 512} && exec "$@"`
    const restoring = [process.execPath, join(programs, 'restoreOnce.js'), backup]
    const { stdout } = spawnSync('sh', ['-c', limited, 'sh', ...restoring], {
      env: { ...process.env, MENSARO_DATA_DIR: dataDir },
      encoding: 'utf8',
    })
    expect(stdout).toContain('RESTORE_FAILED_ROLLBACK_SUCCESS')
    const db = openConnection(file)
    expect(db.prepare('SELECT order_no FROM orders').all()).toEqual([{ order_no: 'mine' }])
    db.close()
  },
)
