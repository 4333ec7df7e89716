import { nextTick } from 'vue'
import { sameId, type Id } from '@/common/id'
import { noSuchRow } from '@/ui/lib/sql'
import { useLoad } from './loading'

/**
 * The row that a page's dialogs work with. The list behind them may be old, so it is read when one
 * of them opens, and again after a refusal. `read` may find others too.
 */
export function useOpenedRow<Row extends { id: Id }>(read: (wanted: Row) => Promise<Row[]>) {
  let wanted: Row | null = null

  async function find(): Promise<Row | null> {
    if (!wanted) return null
    const { id } = wanted
    const found = (await read(wanted)).find((row) => sameId(row.id, id))
    if (!found) throw new Error(noSuchRow)
    return found
  }
  const { data: row, load: readAgain } = useLoad<Row | null>('读取失败：', find, null)

  /** Answers whether a dialog may open; without a row it adds one. */
  async function openRow(chosen: Row | null): Promise<boolean> {
    wanted = chosen
    const isRead = await readAgain()
    // Dialogs fill themselves when they open, so they have to have the row first.
    await nextTick()
    return isRead
  }

  return { row, openRow, readAgain }
}
