import { expect, onTestFinished, test, vi } from 'vitest'
import { migratedDatabase, openTestStore } from '@/testing/database'
import type { Connection } from './connection'
import { ensureSpeedIndexes } from './speedIndexes'

const indexesOf = (db: Connection) =>
  db.prepare(`SELECT name, tbl_name FROM sqlite_master WHERE name GLOB 'speed_*'`).all()

test('the start makes every index, and tells the migrations nothing of it', () => {
  const warn = vi.spyOn(console, 'warn')
  const { db, remove } = openTestStore()
  onTestFinished(remove)
  ensureSpeedIndexes(db)
  expect(warn).not.toHaveBeenCalled()
  expect(indexesOf(db)).toContainEqual(expect.objectContaining({ tbl_name: 'order_items' }))
  const recorded = 'SELECT name FROM migrations'
  expect(db.prepare(recorded).all()).toEqual(migratedDatabase().prepare(recorded).all())
})

test('an index that cannot be made stops neither the start nor the others', () => {
  const db = migratedDatabase()
  db.exec('DROP TABLE order_items')
  ensureSpeedIndexes(db)
  expect(indexesOf(db)).toContainEqual(expect.objectContaining({ tbl_name: 'print_history' }))
})
