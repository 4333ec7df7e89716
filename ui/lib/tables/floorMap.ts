import { FLOOR, toBox, type Offset } from './layout'
import type { Table } from './table'
import { MARGIN } from './tableSetup'

/** The diameter of a table on the map. */
export const CARD = 80
const GAP = 20
const PITCH = CARD + GAP
const WAITING_ROWS = 7

type Card = Offset & { table: Table }

/** What the cards cover, with a margin. */
export const boundsOf = (cards: Card[]) => ({
  left: Math.max(0, Math.min(FLOOR.width, ...cards.map(({ x }) => x)) - GAP),
  top: Math.max(0, Math.min(FLOOR.height, ...cards.map(({ y }) => y)) - GAP),
  right: Math.max(0, ...cards.map(({ x }) => x)) + PITCH,
  bottom: Math.max(0, ...cards.map(({ y }) => y)) + PITCH,
})

const byPlace = (a: Card, b: Card) => a.y - b.y || a.x - b.x
/** One that was never laid out may be older than a table that was. */
const isUnplaced = ({ x, y }: Card) => Number(x === MARGIN && y === MARGIN)
const byClaim = (a: Card, b: Card) =>
  isUnplaced(a) - isUnplaced(b) ||
  (a.table.created_at ?? '').localeCompare(b.table.created_at ?? '')

/**
 * Each table at its place. New ones all start in one corner and a large batch runs off the floor:
 * until they are laid out, those that would be hidden, or hide an older one, wait in rows beside the
 * others.
 */
export function placeCards(tables: Table[]): Card[] {
  const placed: Card[] = []
  const waiting: Table[] = []
  const cards = tables.map((table) => ({ ...toBox(table), table }))
  for (const card of cards.sort(byPlace).sort(byClaim)) {
    const isHidden =
      card.y + Math.min(CARD, card.height) > FLOOR.height ||
      placed.some(({ x, y }) => Math.hypot(x - card.x, y - card.y) < CARD / 2)
    if (isHidden) waiting.push(card.table)
    else placed.push(card)
  }

  placed.sort(byPlace)
  const left = boundsOf(placed).right + 2 * GAP
  const top = placed.at(0)?.y ?? GAP
  const columns = Math.ceil(waiting.length / WAITING_ROWS)
  return placed.concat(
    waiting.map((table, n) => ({
      table,
      x: left + (n % columns) * PITCH,
      y: top + Math.floor(n / columns) * PITCH,
    })),
  )
}

/** The largest step of the zoom, up to the full size, at which a window shows all the cards. */
export function zoomToFit(cards: Card[], window: { width: number; height: number }): number {
  const { left, top, right, bottom } = boundsOf(cards)
  const fits = (zoom: number) =>
    (right - left) * zoom <= window.width && (bottom - top) * zoom <= window.height
  return [1, 0.9, 0.8, 0.7, 0.6].find(fits) ?? 0.5
}
