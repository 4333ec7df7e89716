/*
 * Checks where placeCards puts tables that would cover each other, and the zoom at which a small
 * window shows the result.
 */
import { expect, test } from 'vitest'
import { placeCards, zoomToFit } from './floorMap'
import type { Table } from './table'

const table = (x: number, y: number) => ({ position_x: x, position_y: y }) as Table
const batch = (length: number) =>
  Array.from({ length }, (_, n) => table(100 + (n % 5) * 140, 100 + Math.floor(n / 5) * 140))

// The second table lies 0 from the first and has to wait; the third is 60 away, more than half a
// card, and stays. The waiting one comes to 160 + 100 + 40 = 300.
test('tables pushed together stay where they are; one under another waits beside them', () => {
  expect(placeCards([table(100, 100), table(100, 100), table(160, 100)])).toMatchObject([
    { x: 100, y: 100 },
    { x: 160, y: 100 },
    { x: 300, y: 100 },
  ])
})

test.each([
  ['a new table never takes', '2026-03-02 12:00:00'],
  ['one that was never laid out does not take', '2026-02-28 12:00:00'],
])('%s the place of one that staff know there', (_, created_at) => {
  // Only about 11 pixels from the other table, so just one of the two can keep its place.
  const known = { ...table(110, 105), created_at: '2026-03-01 12:00:00' }
  const fresh = { ...table(100, 100), created_at }
  const [first, second] = placeCards([fresh, known])
  expect([first.table, second.table]).toEqual([known, fresh])
  expect(first).toMatchObject({ x: 110, y: 105 })
})

test.each([
  { name: 'ten', tables: batch(10), zoom: 1 },
  { name: 'a batch of a hundred', tables: batch(100), zoom: 0.6 },
  { name: 'ten batches of ten', tables: Array(10).fill(batch(10)).flat(), zoom: 0.5 },
])('a small screen shows $name side by side at $zoom', ({ tables, zoom }) => {
  const cards = placeCards(tables)
  const touched = cards.filter((a) =>
    cards.some((b) => a !== b && Math.hypot(a.x - b.x, a.y - b.y) < 80),
  )
  expect([cards.length, touched]).toEqual([tables.length, []])
  // Of the hundred, 30 fit on the floor and 70 wait in ten columns, so the cards span 1720 by 820:
  // at 0.6 that is 1032 by 492, at 0.7 it is too wide.
  expect(zoomToFit(cards, { width: 1088, height: 517 })).toBe(zoom)
})
