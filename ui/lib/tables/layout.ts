import type { GuardedStatement } from '@/common/sql'
import { changedColumns, updateById } from '@/ui/lib/sql'
import type { Table } from './table'

/** All in pixels of the floor at zoom 1, from its top left corner. */
export const FLOOR = { width: 1600, height: 1000 }
export const BOX_SIZE = { min: 60, max: 300 }

export const SHAPES: Record<string, string> = {
  circle: '圆形',
  square: '方形',
  rectangle: '长方形',
  ellipse: '椭圆形',
}

/** A table as the layout editor moves it about. */
export const toBox = (table: Table) => ({
  id: table.id,
  x: table.position_x ?? 0,
  y: table.position_y ?? 0,
  width: table.width || 120,
  height: table.height || 120,
  shape: table.shape || 'circle',
  color: table.color || null,
})

export type Box = ReturnType<typeof toBox>

export interface Offset {
  x: number
  y: number
}

/** The lower bound wins. */
const clamp = (value: number, least: number, most: number) =>
  Math.max(least, Math.min(Math.round(value), most))

const placedAt = (box: Box, x: number, y: number): Offset => ({
  x: clamp(x, 0, FLOOR.width - box.width),
  y: clamp(y, 0, FLOOR.height - box.height),
})

/** Where a group goes when one of it is pulled; only that one snaps, the others keep their distance. */
export function dragged(pulled: Box, group: Box[], by: Offset, grid = 1): Offset[] {
  const snap = (value: number) => Math.round(value / grid) * grid
  const { x, y } = placedAt(pulled, snap(pulled.x + by.x), snap(pulled.y + by.y))
  return group.map((box) => placedAt(box, box.x + x - pulled.x, box.y + y - pulled.y))
}

export const resized = (box: Box, by: Offset) => ({
  width: clamp(box.width + by.x, BOX_SIZE.min, Math.min(BOX_SIZE.max, FLOOR.width - box.x)),
  height: clamp(box.height + by.y, BOX_SIZE.min, Math.min(BOX_SIZE.max, FLOOR.height - box.y)),
})

export function arrangeInRows(boxes: Box[]): void {
  const gap = 20
  for (let first = 0, y = gap; first < boxes.length; first += 5) {
    const row = boxes.slice(first, first + 5)
    let x = gap
    for (const box of row) {
      Object.assign(box, { x, y })
      x += box.width + gap
    }
    y += Math.max(...row.map((box) => box.height)) + gap
  }
}

export function alignLeft(boxes: Box[]): void {
  const x = Math.min(...boxes.map((box) => box.x))
  for (const box of boxes) box.x = x
}

export function alignOnLine(boxes: Box[]): void {
  const y = Math.round(boxes.reduce((sum, box) => sum + box.y, 0) / boxes.length)
  for (const box of boxes) box.y = y
}

const columnsOf = ({ x, y, width, height, shape, color }: Box) => ({
  ...{ position_x: x, position_y: y, width, height, shape },
  color: color || null,
})

/** Only what was changed: head office is sent every row that is written. */
export const saveLayoutStatements = (tables: Table[], boxes: Box[]): GuardedStatement[] =>
  boxes.flatMap((box, index) => {
    const changed = changedColumns(columnsOf(toBox(tables[index])), columnsOf(box))
    return Object.keys(changed).length ? [updateById('tables', box.id, changed)] : []
  })
