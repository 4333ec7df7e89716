/*
 * Measures how much slower one member sale becomes with the indexes that start-up adds. The same
 * sale runs against two databases in turn, one from the started store and one opened straight from
 * a copied file, and each duration goes into an array of its own. After the last round the medians
 * of both arrays are compared and printed.
 */
import { rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, bench, describe } from 'vitest'
import { openConnection, type Connection } from '@/host/db/connection'
import { copyBusyStore, openBusyStore } from '@/testing/busyStore'
import { runStatements } from '@/testing/database'
import { memberSale } from '@/testing/memberSale'
import type { Dish } from '@/ui/lib/menu/dishes'

const started = await openBusyStore()
const folder = await copyBusyStore()
const onlyMigrated = openConnection(join(folder, 'database', 'mensaro.db'))
afterAll(() => {
  started.remove()
  onlyMigrated.close()
  rmSync(folder, { recursive: true })
})

const dishes = started.db.prepare('SELECT * FROM dishes WHERE stock_enabled LIMIT 4').all<Dish>()
const sell = (db: Connection) => runStatements(db, memberSale(dishes))

const without: number[] = []
const indexed: number[] = []

function time(db: Connection, times: number[]) {
  const start = performance.now()
  sell(db)
  times.push(performance.now() - start)
}

/**
 * Sorts the array in place and takes the upper middle value: of four times, the one at index 2.
 */
const median = (times: number[]) => times.sort((a, b) => a - b)[times.length >> 1]

// In turns: the disk's mood changes more from one second to the next than the indexes cost.
describe('a sale in the busy store (goal: the start-up indexes cost a fifth at most)', () => {
  const pair = () => {
    time(onlyMigrated, without)
    time(started.db, indexed)
  }
  bench('one without them and one with them', pair, { time: 10_000 })
})

afterAll(() => {
  const [before, after] = [median(without), median(indexed)]
  // Medians of 5 ms and 6 ms give 20.
  const more = Math.round((after / before - 1) * 100)
  process.stdout.write(
    `Median sale: ${before.toFixed(2)} ms without, ${after.toFixed(2)} ms with them: ${more} % more\n`,
  )
})
