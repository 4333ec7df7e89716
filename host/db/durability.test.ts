import { spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import { build } from 'vite'
import { migratedDatabase } from '../../testing/database'
import { openConnection } from './connection'

const KILLS = 20
const STOCK = 1_000_000

/** Lets the program sell for a moment, kills it, and answers the sales that it had told of. */
async function sellAndKill(program: string, dataDir: string): Promise<string[]> {
  const till = spawn(process.execPath, [program], {
    env: { ...process.env, MENSARO_DATA_DIR: dataDir },
    stdio: ['ignore', 'pipe', 'inherit'],
  })
  let output = ''
  let killing = false
  till.stdout.setEncoding('utf8').on('data', (text) => {
    output += text
    if (killing || !output.includes('sold ')) return
    killing = true
    setTimeout(() => till.kill('SIGKILL'), Math.random() * 40)
  })
  await new Promise((resolve) => till.once('close', resolve))
  return [...output.matchAll(/^sold (\S+)\n/gm)].map(([, orderNo]) => orderNo)
}

test('killing the host loses no sale that was committed and leaves none half written', async () => {
  // Inside the project, because the program looks for its packages from where it lies.
  const outDir = join('dist', `sale-stream-${process.pid}`)
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-kill-'))
  const file = join(dataDir, 'database', 'mensaro.db')
  try {
    await build({
      configFile: false,
      logLevel: 'error',
      build: { ssr: 'testing/saleStream.ts', outDir, copyPublicDir: false },
    })
    mkdirSync(join(dataDir, 'database'))
    const store = migratedDatabase()
    store.exec(`INSERT INTO dishes (id, name, price, stock) VALUES (1, '米饭', 10, ${STOCK})`)
    writeFileSync(file, store.serialize())
    store.close()

    const told: string[] = []
    for (let i = 0; i < KILLS; i++) {
      told.push(...(await sellAndKill(join(outDir, 'saleStream.js'), dataDir)))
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
  } finally {
    rmSync(outDir, { recursive: true, force: true })
    rmSync(dataDir, { recursive: true, force: true })
  }
}, 60_000)
