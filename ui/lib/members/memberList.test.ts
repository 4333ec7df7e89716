/*
 * Tests the member list on a fresh database for each test: filters, the columns worked out for
 * each row, and the export in pieces. The tables further down need no query of their own; they
 * check tags and gift expiry against one fixed moment, with cases a second apart on either side of
 * a limit.
 */
import { beforeEach, expect, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { expiresSoon, sortGifts, type MemberGift } from './memberGifts'
import {
  buildMemberFilter,
  countMembers,
  listMembers,
  quickFilter,
  readAllMembers,
  type MemberRow,
} from './memberList'
import { getLevelProgress, getMemberTags } from './standing'

let db: Connection
const everybody = buildMemberFilter('', null)

beforeEach(() => {
  db = migratedDatabase()
  // Member 4 matches several searches but is inactive, so no filter may find it; member 3 has no
  // level.
  db.exec(`INSERT INTO members (id, phone, name, level_id, total_consume, status) VALUES
    (1, '13800000001', '王芳', 1, 500, 1), (2, '13900000002', '100%满意', 4, 20000, 1),
    (3, '13800000003', '王五', NULL, 0, 1), (4, '13800000004', '王六', 1, 0, 0)`)
})

// The search escapes its wildcards: `%` finds only the name that contains one, and `13_` finds
// nobody. In the quick filter `138%3` stays a pattern and matches 13800000003.
test.each([
  [everybody, [3, 2, 1]],
  [buildMemberFilter('王', 1), [1]],
  [buildMemberFilter('%', null), [2]],
  [buildMemberFilter('13_', null), []],
  [quickFilter('138%3'), [3]],
])('%j finds the active members %j', async (filter, ids) => {
  const rows = await listMembers(queryRowsOf(db), filter, 20, 0)
  expect(rows.map(({ id }) => id)).toEqual(ids)
  expect(await countMembers(queryRowsOf(db), filter)).toBe(ids.length)
})

test('a row knows its way to the next level, and its last sale or recharge', async () => {
  db.exec(`
    INSERT INTO member_transactions (member_id, type, created_at) VALUES
      (1, 'recharge', '2026-01-02 10:00:00'), (1, 'gift', '2026-03-01 10:00:00'),
      (2, 'consume', '2026-01-02 10:00:00');
    INSERT INTO orders (order_no, member_id, status, order_time) VALUES
      ('a', 1, 'cancelled', '2026-03-01 10:00:00'), ('b', 2, 'completed', '2026-02-01 10:00:00')`)
  const read = async () =>
    (await listMembers(queryRowsOf(db), everybody, 20, 0)).map((row) => [
      row.next_level_amount,
      getLevelProgress(row),
      row.last_transaction_date,
      row.rises_by_sales,
    ])
  // Rows come newest id first: 3, 2, 1. Member 1 has consumed 500 of 1000, hence 50; the later
  // gift and the cancelled order do not count as a last transaction. For member 2 the completed
  // order is later than the entry in the ledger.
  expect(await read()).toMatchObject([
    [1000, 0, null, false],
    [null, 0, '2026-02-01 10:00:00', false],
    [1000, 50, '2026-01-02 10:00:00', false],
  ])

  db.exec(`INSERT OR REPLACE INTO settings (key, value) VALUES ('enable_auto_upgrade', 'true'),
    ('member_upgrade_rules', '[{"level_id":2,"required_amount":2000}]')`)
  // The store's amount of 2000 replaces 1000, so the same 500 is now 25 percent of the way.
  expect(await read()).toEqual([
    [2000, 0, null, true],
    [null, 0, '2026-02-01 10:00:00', true],
    [2000, 25, '2026-01-02 10:00:00', true],
  ])
})

test('an export in pieces misses and repeats nobody', async () => {
  // 2100 members make pieces of 1000, 1000 and 100. Their ids lie beyond 2^53, where a rounded
  // last id would make the next piece skip or repeat someone.
  db.exec(`WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 2100)
           INSERT INTO members (id, phone, name) SELECT 9007199254740993 + i, i, '李' FROM n`)
  const members = await readAllMembers(queryRowsOf(db), buildMemberFilter('李', null))
  expect(members.map(({ phone }) => Number(phone))).toEqual(
    Array.from({ length: 2100 }, (_, index) => 2100 - index),
  )
})

/**
 * Months count from 0, so this is noon on 31 July, local time.
 */
const now = new Date(2026, 6, 31, 12)

// A member created at noon on 30 June is no longer new, while one second later still is. Silence
// begins with a last transaction at exactly noon on 31 May.
test.each([
  [{ total_consume: 5000, visit_count: 10 }, 'VIP 常客'],
  [{ created_at: '2026-06-30 12:00:01', visit_count: 0 }, '新会员 未消费'],
  [{ created_at: '2026-06-30 12:00:00', visit_count: 3 }, ''],
  [{ last_transaction_date: '2026-05-31 12:00:01' }, ''],
  [{ last_transaction_date: '2026-05-31 12:00:00' }, '沉默'],
])('%j is tagged "%s"', (member, tags) => {
  const labels = getMemberTags(member as MemberRow, now).map(({ label }) => label)
  expect(labels.join(' ')).toBe(tags)
})

// Noon on 7 August is exactly 7 days away and counts as soon; one second more rounds up to 8. A
// gift that ends at this very moment has 0 days left and is expired.
test.each([
  [0, null, 'unused', false],
  [0, '2026-08-07 12:00:00', 'unused', true],
  [0, '2026-08-07 12:00:01', 'unused', false],
  [0, '2026-07-31 12:00:00', 'expired', true],
  [1, '', 'used', false],
])('a gift in state %d until %s is %s', (status, expire_at, tab, soon) => {
  const gift = { status, expire_at } as MemberGift
  // The computed key replaces one of the three empty lists, so the gift must appear in that tab
  // and in no other.
  expect(sortGifts([gift], now)).toEqual({ unused: [], used: [], expired: [], [tab]: [gift] })
  expect(expiresSoon(gift, now)).toBe(soon)
})
