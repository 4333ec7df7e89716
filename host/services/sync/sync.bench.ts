import { loadavg } from 'node:os'
import { setImmediate } from 'node:timers/promises'
import Database from 'better-sqlite3'
import { afterAll, bench, describe, expect, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { DIRTY, isDue, SYNCED } from '@/host/db/syncMarks'
import { openBusyStore } from '@/testing/busyStore'
import { openTestStore } from '@/testing/database'
import { startFakeHeadOffice } from '@/testing/fakes/headOffice'
import { camelToSnake, type Fields } from './fields'
import { getDirtyCounts } from './push/dirtyCounts'
import { pushedTypes, tablesOf } from './push/rules'
import { SyncService } from './syncService'

for (const level of ['log', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {})

const office = await startFakeHeadOffice()
afterAll(() => office.close())

const tell = (figure: string) => process.stdout.write(`  ${figure} (load ${loadavg()[0]})\n`)
const once = { iterations: 1, time: 0, warmupIterations: 0, warmupTime: 0, throws: true }

async function signedIn(db: Connection): Promise<SyncService> {
  const sync = new SyncService(() => db)
  sync.config.load()
  sync.saveConfig(office.account)
  sync.config.setEnabled(true)
  await sync.push([])
  return sync
}

/** How long the work took, and the longest time for which a request would have had to wait. */
async function watch(work: () => Promise<unknown>) {
  const start = performance.now()
  let working = true
  let held = 0
  const done = work().finally(() => (working = false))
  for (let last = start; working;) {
    await setImmediate()
    held = Math.max(held, performance.now() - last)
    last = performance.now()
  }
  await done
  return { took: Math.round(performance.now() - start), held: Math.round(held) }
}

const cloudId = (n: number) => String(1_900_000_000_000_000_001n + BigInt(n) * 10_000_019n)
const times = { createdAt: '2030-01-01 09:00:00', updatedAt: '2030-01-01 09:00:00' }

function headOfficeRow(n: number): [type: string, table: string, data: Fields] {
  if (n < 2000) {
    const dish = { name: `宫保鸡丁${n}`, categoryId: 1, price: 32.5, stock: 0, status: 1, sort: n }
    return ['dish', 'dishes', { ...dish, ...times }]
  }
  if (n < 12_000) {
    const funds = { balance: 88.5, balancePrincipal: 80, balanceGift: 8.5, points: n }
    const member = { phone: String(13_800_000_000 + n), name: '王小明', level: '银卡会员' }
    return ['member', 'members', { ...member, ...funds, ...times }]
  }
  const entry = {
    type: 'consume',
    amount: -32.5,
    balance: 88.5,
    remark: '消费',
    transactionNo: `T${n}`,
  }
  const memberId = cloudId(2000 + (n % 10_000))
  return ['member_transaction', 'member_transactions', { memberId, ...entry, ...times }]
}

const rows = Array.from({ length: 50_000 }, (_, n) => headOfficeRow(n))

/** The same rows in one transaction, with nothing to parse, match or look up. */
function insertBare(): number {
  const store = openTestStore()
  const bare = new Database(store.db.name)
  // In so long a transaction the statements' journal would go to a file, and flatter the pull.
  for (const pragma of ['synchronous = FULL', 'temp_store = MEMORY']) bare.pragma(pragma)
  const inserts: Record<string, Database.Statement> = {}
  const values = rows.map(([, table, data], n) => {
    const row = { ...data, ...('memberId' in data && { memberId: 1 + (n % 10_000) }) }
    const columns = Object.keys(row).map(camelToSnake)
    inserts[table] ??= bare.prepare(
      `INSERT INTO ${table} (${columns}, server_id, local_modified)
       VALUES (${columns.map(() => '?')}, ?, -1)`,
    )
    return [...Object.values(row), cloudId(n)]
  })
  const start = performance.now()
  bare.transaction(() => rows.forEach(([, table], n) => inserts[table].run(values[n])))()
  const took = performance.now() - start
  bare.close()
  store.remove()
  return Math.round(took)
}

/** Written out beforehand, since head office shares this thread. */
function planPages(): void {
  for (let start = 0; start < rows.length; start += 1000) {
    const items = rows.slice(start, start + 1000).map(([, , data], index) => {
      const id = cloudId(start + index)
      return { id, data: { id, ...data, version: 1 }, updatedAt: times.updatedAt, version: 1 }
    })
    const page = { changes: { [rows[start][0]]: items }, hasMore: start + 1000 < rows.length }
    office.plan('pull', { body: Buffer.from(JSON.stringify({ code: 200, data: page })) })
  }
}

async function pullAll() {
  planPages()
  const store = openTestStore()
  const sync = await signedIn(store.db)
  const figures = await watch(async () =>
    expect(await sync.pull()).toMatchObject({ appliedCount: rows.length }),
  )
  store.remove()
  return figures
}

bench(
  'a first pull of 50,000 rows (goal: within 3 times the bare binding, no wait over 50 ms)',
  async () => {
    const runs = []
    for (let run = 0; run < 3; run++) runs.push({ bare: insertBare(), ...(await pullAll()) })
    const took = Math.min(...runs.map((run) => run.took))
    const bare = Math.min(...runs.map((run) => run.bare))
    tell(`best pull ${took} ms, best bare ${bare} ms: ${(took / bare).toFixed(1)} times`)
    tell(`longest waits ${runs.map((run) => run.held).join(', ')} ms`)
  },
  once,
)

describe('the busy store', () => {
  let store: Awaited<ReturnType<typeof openBusyStore>> | undefined
  let sync: SyncService

  async function allDelivered(): Promise<Connection> {
    if (!store) {
      store = await openBusyStore()
      sync = await signedIn(store.db)
    }
    for (const table of pushedTypes.flatMap(tablesOf))
      store.db.exec(`UPDATE ${table} SET ${SYNCED} WHERE ${isDue(table)} AND local_modified <> -1`)
    return store.db
  }
  afterAll(() => store?.remove())

  bench(
    'a cycle with nothing to send, and the dirty counts (goal: under 50 ms each)',
    async () => {
      const db = await allDelivered()
      const cycle = await watch(() => sync.syncCycle())
      const counts = await watch(() => getDirtyCounts(db))
      tell(`cycle ${cycle.took} ms, head office's part included; counts ${counts.took} ms`)
    },
    once,
  )

  const backlogs = { '500 orders': 500, 'the first 500 of 100,000 waiting orders': 100_000 }
  for (const [name, orders] of Object.entries(backlogs)) {
    bench(
      `a push of ${name} (goal: no wait over 100 ms)`,
      async () => {
        const db = await allDelivered()
        const latest = `SELECT order_no FROM orders ORDER BY id DESC LIMIT ${orders}`
        for (const table of ['orders', 'order_items', 'payment_transactions'])
          db.exec(`UPDATE ${table} SET ${DIRTY} WHERE order_no IN (${latest})`)
        db.pragma('wal_checkpoint(TRUNCATE)')
        const counts = await watch(() => getDirtyCounts(db))
        office.answer('push', { successCount: 1000 })
        const { took, held } = await watch(() => sync.push())
        expect(office.received('push').at(-1)!.fields.changes).toHaveProperty('order.length', 500)
        tell(`push ${took} ms, longest wait ${held} ms; counting, longest wait ${counts.held} ms`)
      },
      once,
    )
  }
})
