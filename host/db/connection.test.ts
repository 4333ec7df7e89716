/*
 * Pins down how a connection passes numbers, counts changes and names columns. Each test starts
 * with a fresh database in memory that holds one empty table, so neither rows nor kept statements
 * carry over.
 */
import { afterEach, beforeEach, expect, test } from 'vitest'
import { openConnection, type Connection } from './connection'

let db: Connection

beforeEach(() => {
  db = openConnection(':memory:')
  db.exec('CREATE TABLE things (id INTEGER PRIMARY KEY, label TEXT, amount REAL)')
})
afterEach(() => db.close())

test('ids above 2^53 stay exact, as decimal text in both directions', () => {
  // This is 2^53 + 1, which a JavaScript number would round to 9007199254740992.
  const id = '9007199254740993'
  const insert = db.prepare('INSERT INTO things (id, label) VALUES (?, ?)')
  expect(insert.run(id, 'far').lastInsertRowid).toBe(id)
  expect(insert.run(null, 'next').lastInsertRowid).toBe('9007199254740994')
  expect(db.prepare('SELECT id, label FROM things WHERE id = ?').get(id)).toEqual({
    id,
    label: 'far',
  })
  // 2^53 - 1 is the last id that comes back as a number.
  expect(insert.run(Number.MAX_SAFE_INTEGER, 'last number').lastInsertRowid).toBe(
    Number.MAX_SAFE_INTEGER,
  )
})

test('whole numbers are stored as whole numbers, fractions as they are', () => {
  db.prepare('INSERT INTO things (label, amount) VALUES (?, ?)').run(5, 2.5)
  // Bound as a real, 20 would join to `x20.0`, and the label would read `5.0`.
  expect(db.prepare("SELECT label, 'x' || ? AS joined, amount FROM things").get(20)).toEqual({
    label: '5',
    joined: 'x20',
    amount: 2.5,
  })
})

test('changes counts the rows of the statement itself and nothing for reads', () => {
  db.exec(`CREATE TABLE parts (thing INTEGER REFERENCES things (id) ON DELETE CASCADE);
    CREATE TRIGGER stamp AFTER INSERT ON things BEGIN UPDATE things SET amount = 1; END`)
  const changes = (sql: string) => db.prepare(sql).run().changes
  // The trigger updates rows for each insert, yet only the two inserted rows count.
  expect(changes("INSERT INTO things (id, label) VALUES (1, 'a'), (2, 'b')")).toBe(2)
  expect(changes('INSERT INTO parts VALUES (1), (1)')).toBe(2)
  expect(changes('SELECT * FROM things')).toBe(0)
  expect(changes('INSERT OR IGNORE INTO things (id) VALUES (1)')).toBe(0)
  // With RETURNING the statement yields rows, so `run` takes its count from SQLite's counters
  // instead of the binding's result.
  expect(changes("INSERT INTO things (label) VALUES ('c') RETURNING id")).toBe(1)
  // The cascade also removes two rows of `parts`, which are not counted; the last line shows that
  // they went.
  expect(changes('DELETE FROM things WHERE id = 1')).toBe(1)
  expect(changes('UPDATE things SET label = 1 WHERE id = 99')).toBe(0)
  expect(db.prepare('SELECT * FROM parts').all()).toEqual([])
})

test('a statement that outlives a change of its table names the columns anew', () => {
  // `exec` empties the connection's statement cache, but this object is still held here. Its three
  // remembered names no longer fit a row of four values and are read again.
  const all = db.prepare('SELECT * FROM things')
  db.exec("INSERT INTO things VALUES (1, 'a', 2)")
  expect(all.get()).toEqual({ id: 1, label: 'a', amount: 2 })
  db.exec('ALTER TABLE things ADD COLUMN note TEXT')
  expect(all.get()).toEqual({ id: 1, label: 'a', amount: 2, note: null })
})
