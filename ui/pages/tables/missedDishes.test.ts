import { expect, test } from 'vitest'
import type { PrintJob } from '@/host/services/printing/printJob'
import { runStatements } from '@/testing/database'
import { openDiningRoom } from '@/testing/diningRoom'
import { salesOf } from '@/testing/sales'
import { leftToStaff } from '@/ui/core/leftToStaff'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import type { StoredLine } from '@/ui/lib/orders/openOrder'
import { noteKitchenTicket } from '@/ui/lib/unfinishedWork'
import { submitDishRefund, submitMergeTables, submitSplitTable } from './orderActions'

test('dishes that the kitchen lacks stay on record where they go, and held ones are not ordered', async () => {
  const { db, table, rows } = openDiningRoom()
  const now = '2026-03-01 12:00:00'
  const seat = (id: number, status: string, quantity: number) => {
    salesOf(db).order(`N${id}`, now, 10 * quantity, { status, table_id: id, updated_at: now })
    salesOf(db).line(`N${id}`, id, 10, quantity)
    db.exec(`UPDATE tables SET status = 1 WHERE id = ${id}`)
  }
  seat(1, 'confirmed', 3)
  seat(2, 'confirmed', 1)
  seat(3, 'pending', 2)
  runStatements(
    db,
    ['N1', 'N2'].map((order) => noteKitchenTicket(order)),
  )
  db.exec(`UPDATE unfinished_work SET begun_at = '${now}'`)

  const part = (id: number) => ({
    line: rows<StoredLine>(`SELECT * FROM order_items WHERE id = ${id}`)[0],
    quantity: 1,
  })
  await submitMergeTables(table(1), [table(2)])
  await submitDishRefund({ ...part(1), reason: '上错菜', remark: '' })
  await submitSplitTable(table(1), table(2), [part(1)])
  await submitSplitTable(table(3), table(4), [part(3)])

  await tellMissedTickets()
  expect(leftToStaff[0].message.split('\n').slice(1)).toEqual([
    '桌台 A1（03-01 12:00）：菜1 x1、菜2 x1',
    '桌台 A2（03-01 12:00）：菜1 x1',
  ])
  const printed: string[] = []
  Object.assign(window.mensaro.print, {
    async dispatch({ orderData }: PrintJob) {
      for (const item of orderData!.items) printed.push(`${item.dish_name} x${item.quantity}`)
      return { success: true }
    },
  })
  await leftToStaff[0].remedy!.run()
  expect(printed).toEqual(['菜1 x1', '菜2 x1', '菜1 x1'])
})
