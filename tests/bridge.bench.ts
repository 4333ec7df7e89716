/*
 * Measures what it costs a page to reach the host through window.mensaro, by sending comparable
 * traffic over a plain WebSocket on the same machine. All setup runs at the top of the module,
 * before the benches: the application starts, its database gets ten thousand order lines, and the
 * page receives a global ask tied to the bare socket. Within each describe both benches do the
 * same work, so their ratio is what the goal speaks of.
 */
import { join } from 'node:path'
import { afterAll, bench, describe } from 'vitest'
import { WebSocketServer } from 'ws'
import { openConnection } from '@/host/db/connection'
import { startApplication } from '@/testing/browser/application'

const { page, dataDir, stop } = await startApplication()
const db = openConnection(join(dataDir, 'database', 'mensaro.db'))
const bare = new WebSocketServer({ host: '127.0.0.1', port: 0 })
afterAll(async () => {
  db.close()
  bare.close()
  await stop()
})

db.exec(`
  INSERT INTO orders (id, order_no) VALUES (1, 'N1');
  WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 10000)
  INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal)
    SELECT 1, 'N1', i % 90, '宫保鸡丁', 32.5, 2, 65 FROM n`)
const lines = `SELECT id, order_no, dish_id, dish_name, price, quantity, subtotal, remark, created_at
  FROM order_items`
/**
 * Built once, ahead of the benches, so that the bare socket pays neither for the query nor for
 * JSON.stringify.
 */
const text = JSON.stringify([1, true, { success: true, data: db.prepare(lines).all() }])

bare.on('connection', (socket) => {
  socket.on('message', (data) => socket.send(String(data) === 'lines' ? text : String(data)))
})

// The page's own policy lets it talk to the host alone.
await page.setBypassCSP(true)
// The policy is applied while a page loads, so the bypass needs a reload. ask has to be installed
// after it, since a reload clears window.
await page.reload()
await page.evaluate(
  async (port) => {
    const socket = new WebSocket(`ws://127.0.0.1:${port}`)
    await new Promise((resolve) => (socket.onopen = resolve))
    const ask = (question: string) =>
      new Promise((resolve) => {
        // Each question replaces the handler of the one before, so a second question may not be
        // sent until the first is answered.
        socket.onmessage = ({ data }) => resolve(JSON.parse(data))
        socket.send(question)
      })
    Object.assign(window, { ask })
  },
  (bare.address() as { port: number }).port,
)
declare const ask: (question: string) => Promise<unknown>

describe('a hundred requests, one after the other (goal: within 1.5 times the bare socket)', () => {
  bench('a bare WebSocket', () =>
    page.evaluate(async () => {
      for (let left = 100; left > 0; left -= 1) await ask('[1,"app:getVersion"]')
    }),
  )
  bench('the bridge', () =>
    page.evaluate(async () => {
      for (let left = 100; left > 0; left -= 1) await window.mensaro.getVersion()
    }),
  )
})

describe('ten thousand order lines (goal: within 1.5 times the bare socket)', () => {
  bench('the same text over a bare WebSocket', () =>
    page.evaluate(async () => void (await ask('lines'))),
  )
  bench('db.query from a page', () =>
    page.evaluate(async (sql) => void (await window.mensaro.db.query(sql)), lines),
  )
})

bench('the same lines, read inside the host', () => void db.prepare(lines).all())
