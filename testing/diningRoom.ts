import { ElMessage, ElMessageBox } from 'element-plus'
import { vi } from 'vitest'
import type { PrintJob } from '@/host/services/printing/printJob'
import { useUserStore } from '@/ui/core/staff/user'
import type { Table } from '@/ui/lib/tables/table'
import { openPageBridge } from './pageBridge'
import { hearWarnings } from './warnings'

/** The free tables A1 to A4 with the ids 1 to 4, an owner who confirms everything, and a kitchen. */
export function openDiningRoom() {
  const db = openPageBridge()
  db.exec(`
    INSERT INTO tables (id, number, capacity) VALUES (1, 'A1', 4), (2, 'A2', 4), (3, 'A3', 4), (4, 'A4', 4);
    INSERT INTO printers (name, type, status) VALUES ('厨房', 'kitchen', 1)`)
  useUserStore().setUser({ id: 1, username: 'boss', name: '老王', role: '老板', permissions: [] })

  const told: string[] = []
  for (const kind of ['success', 'info', 'warning', 'error'] as const) {
    vi.spyOn(ElMessage, kind).mockImplementation((shown) => {
      // Element Plus takes a plain text or an options object. A text has no `message` of its own,
      // so the default hands back the text itself.
      const { message = shown } = Object(shown)
      return told.push(String(message)) as never
    })
  }
  hearWarnings((message) => told.push(message))
  for (const level of ['debug', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  const question = vi.spyOn(ElMessageBox, 'confirm').mockResolvedValue('confirm' as never)

  const notices: string[][] = []
  // Replaces `table` and `print` as a whole, so the bridge must be open before this.
  Object.assign(window.mensaro, {
    table: { notifyChanged() {} },
    print: {
      addHistory: async () => ({ success: false }),
      async dispatch({ notice }: PrintJob) {
        if (notice) notices.push([notice.title!, ...notice.lines!])
        return { success: true }
      },
    },
  })

  const rows = <Row = Record<string, unknown>>(sql: string) => db.prepare(sql).all<Row>()
  const books = () =>
    ['tables', 'orders', 'order_items', 'order_item_refunds', 'order_additional_fees']
      .concat('table_reservations', 'payment_transactions', 'members')
      .map((table) => rows(`SELECT * FROM ${table}`))

  /** Another window gets `sql` in between the action's reads and its write. */
  async function outrun(sql: string, action: () => Promise<unknown>) {
    // Kept before the spy takes its place, so that the action's own statements still run for real.
    const { transaction } = window.mensaro.db
    let before: unknown
    vi.spyOn(window.mensaro.db, 'transaction').mockImplementationOnce((statements) => {
      db.exec(sql)
      // Taken after the rival's change, so that `wrote` tells of the action alone. `action` has to
      // reach a transaction, as `before` is filled only here.
      before = books()
      return transaction(statements)
    })
    await action()
    return { wrote: JSON.stringify(books()) !== JSON.stringify(before), told: told.at(-1) }
  }

  return {
    ...{ db, told, question, notices, rows, outrun },
    table: (id: number) => rows<Table>(`SELECT * FROM tables WHERE id = ${id}`)[0],
    statuses: () => rows('SELECT status FROM tables ORDER BY id').map(({ status }) => status),
  }
}

export type DiningRoom = ReturnType<typeof openDiningRoom>
