import { sameId, type Id } from '@/common/id'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { isFullGift } from './orderFace'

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

export const presentStep = ({ snapshots, index }: CartHistory): string => snapshots[index]

/**
 * Keeps the lines as a new step. Lines that equal the present step store nothing, so that the
 * reaction to an undo doesn't cut off the steps that redo needs.
 */
export function recordLines(history: CartHistory, lines: CartLine[]) {
  const text = JSON.stringify(lines)
  if (text === presentStep(history)) return
  history.snapshots = [...history.snapshots.slice(0, history.index + 1), text].slice(-limit)
  history.index = history.snapshots.length - 1
}

const withoutFullGift = (text: string) =>
  JSON.stringify((JSON.parse(text) as CartLine[]).filter((line) => !isFullGift(line)))

/** A full gift has followed the last step, and is undone together with what has earned or lost it. */
export function joinGiftStep(history: CartHistory) {
  const { snapshots, index } = history
  if (!canUndo(history) || canRedo(history)) return
  if (withoutFullGift(snapshots[index - 1]) !== withoutFullGift(snapshots[index])) return
  history.snapshots = snapshots.toSpliced(index - 1, 1)
  history.index--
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
