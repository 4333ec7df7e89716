// Loaded into a host ahead of its own code: notes for how long each statement held the one thread.
import { appendFileSync } from 'node:fs'
import { join } from 'node:path'
import Database from 'better-sqlite3'

// The host's own child processes hold nobody up.
delete process.env.NODE_OPTIONS

const notes = join(process.env.MENSARO_DATA_DIR ?? '', 'statements.jsonl')
const statements = Object.getPrototypeOf(new Database(':memory:').prepare('SELECT 1'))

/** A transaction counts as one statement, and goes by the name of its slowest. */
let hold = { since: 0, slowest: 0, sql: '' }

for (const method of ['all', 'get', 'run']) {
  const untimed = statements[method]
  /** @param {unknown[]} params */
  statements[method] = function (...params) {
    const began = performance.now()
    if (!this.database.inTransaction) hold = { since: began, slowest: 0, sql: '' }
    try {
      return untimed.apply(this, params)
    } finally {
      const ended = performance.now()
      if (ended - began > hold.slowest) hold = { ...hold, slowest: ended - began, sql: this.source }
      const ms = ended - hold.since
      if (!this.database.inTransaction && ms >= 1) {
        appendFileSync(notes, `${JSON.stringify({ ms, sql: hold.sql })}\n`)
      }
    }
  }
}
