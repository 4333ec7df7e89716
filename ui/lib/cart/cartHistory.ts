import { sameId, type Id } from '@/common/id'
import type { CartLine } from '@/ui/lib/orders/cartLine'

/** The states of the line list that undo and redo walk through. */
interface CartHistory {
  /** Each the JSON text of all lines. */
  snapshots: string[]
  index: number
}

const limit = 50

export const newHistory = (lines: CartLine[] = []): CartHistory => ({
  snapshots: [JSON.stringify(lines)],
  index: 0,
})

/**
 * Keeps the lines as a new step. Lines that equal the present step store nothing, so that the
 * reaction to an undo doesn't cut off the steps that redo needs.
 */
export function recordLines(history: CartHistory, lines: CartLine[]) {
  const text = JSON.stringify(lines)
  if (text === history.snapshots[history.index]) return
  history.snapshots = [...history.snapshots.slice(0, history.index + 1), text].slice(-limit)
  history.index = history.snapshots.length - 1
}

export const canUndo = (history: CartHistory): boolean => history.index > 0
export const canRedo = (history: CartHistory): boolean =>
  history.index < history.snapshots.length - 1

function moveTo(history: CartHistory, index: number): CartLine[] | null {
  if (history.snapshots[index] === undefined) return null
  history.index = index
  return JSON.parse(history.snapshots[index])
}

/** The lines one step back, or null at the beginning. */
export const undoLines = (history: CartHistory) => moveTo(history, history.index - 1)
export const redoLines = (history: CartHistory) => moveTo(history, history.index + 1)

/** A served dish stays served, whatever step of the cart comes back. */
export function keepServed(history: CartHistory, orderItemId: Id) {
  const serve = (line: CartLine): CartLine =>
    sameId(line.order_item_id, orderItemId) ? { ...line, serving_status: 1 } : line
  history.snapshots = history.snapshots.map((text) =>
    JSON.stringify((JSON.parse(text) as CartLine[]).map(serve)),
  )
}
