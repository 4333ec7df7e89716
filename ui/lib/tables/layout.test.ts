/*
 * Checks the layout editor's arithmetic of dragging, resizing and arranging, and that saving skips
 * unchanged tables.
 */
import { expect, test } from 'vitest'
import { arrangeInRows, dragged, resized, saveLayoutStatements, toBox } from './layout'
import type { Table } from './table'

const table = (x = 0, y = 0, height = 120) =>
  ({ id: 1, position_x: x, position_y: y, height }) as Table
const box = (...place: Parameters<typeof table>) => toBox(table(...place))

test.each([
  { by: { x: 29, y: 30 }, grid: 20, to: { x: 20, y: 40 } },
  { by: { x: 33.3, y: -50 }, grid: 1, to: { x: 33, y: 0 } },
  { by: { x: 5000, y: 5000 }, grid: 20, to: { x: 1480, y: 880 } },
])('a table pulled by $by comes to $to', ({ by, grid, to }) => {
  expect(dragged(box(), [box()], by, grid)).toEqual([to])
})

// A pull of 31 snaps to 40, so 7 becomes 47, off the grid; 1470 + 40 is cut to 1600 - 120 = 1480.
test('a group follows the table that snaps, each stopping at the edge by itself', () => {
  expect(dragged(box(), [box(7, 7), box(1470, 0)], { x: 31, y: 0 }, 20)).toEqual([
    { x: 47, y: 7 },
    { x: 1480, y: 0 },
  ])
})

// At y 990 only 10 pixels of floor are left, yet the height is 60, since the lower bound wins over
// the edge.
test('a size stays within its bounds and the floor, and never falls below the least', () => {
  expect(resized(box(), { x: 900, y: -900 })).toEqual({ width: 300, height: 60 })
  expect(resized(box(1400, 990), { x: 900, y: 900 })).toEqual({ width: 200, height: 60 })
})

// The table of 200 is in the second row, so the third starts at 160 + 200 + 20 = 380.
test('each row is as tall as its tallest table', () => {
  const boxes = Array.from({ length: 11 }, (_, n) => box(0, 0, n === 6 ? 200 : 120))
  arrangeInRows(boxes)
  expect([boxes[4], boxes[5], boxes[10]]).toMatchObject([
    { x: 580, y: 20 },
    { x: 20, y: 160 },
    { x: 20, y: 380 },
  ])
})

test('a table that was not touched is not written', () => {
  expect(saveLayoutStatements([table(), table()], [box(), box(5)])).toHaveLength(1)
})
