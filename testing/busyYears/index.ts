import type { Connection } from '@/host/db/connection'
import { openBooks } from './books'
import { openHouse, type House } from './house'
import { giveCoupon, moveWithoutOrder, register, someMember } from './members'
import { openTill, ORDERS, timeOfOrder } from './orders'
import { logOperation, moveStock, recordPrint, workShifts } from './records'

type Write = (house: House, time: number, n: number) => void

const besideOrders: [table: string, rows: number, write: Write][] = [
  ['members', 50_000, register],
  ['member_transactions', 300_000, moveWithoutOrder],
  ['member_coupons', 100_000, (house, time) => giveCoupon(house, time, someMember(house))],
  ['stock_adjustments', 300_000, moveStock],
  ['operation_logs', 500_000, logOperation],
  ['print_history', 300_000, recordPrint],
]

/** All tables grow side by side, so that their pages lie mixed in the file as in a real store. */
function trade(house: House): void {
  const sell = openTill(house)
  for (let id = 1; id <= ORDERS; id++) {
    const time = timeOfOrder(house, id)
    for (const [table, rows, write] of besideOrders) {
      while (house.count(table) < (id * rows) / ORDERS) write(house, time, house.count(table) + 1)
    }
    sell(id)
  }
  workShifts(house)
}

/** Fills a new store with three years that end now; all its staff get this password hash. */
export function fillBusyYears(db: Connection, password: string): void {
  for (const hurry of ['journal_mode = MEMORY', 'synchronous = OFF', 'cache_size = -400000']) {
    db.pragma(hurry)
  }
  db.pragma('foreign_keys = OFF')
  db.transaction(() => {
    // Indexes are quicker to build once than row by row; the triggers would mark every row as waiting.
    const setAside = db
      .prepare(
        `SELECT type, name, sql FROM sqlite_master
         WHERE type IN ('index', 'trigger') AND sql IS NOT NULL ORDER BY rowid`,
      )
      .all<{ type: string; name: string; sql: string }>()
    for (const { type, name } of setAside) db.exec(`DROP ${type} "${name}"`)
    trade(openHouse(db, openBooks(db), password))
    for (const { sql } of setAside) db.exec(sql)
  })
}
