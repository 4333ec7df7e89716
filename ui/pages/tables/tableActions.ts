import type { RowAction } from '@/ui/components/rowActions'
import { fail, failWithError, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { canTableAction } from '@/ui/core/staff/permissions'
import { changeTables } from '@/ui/core/tableChanges'
import { formatDate } from '@/ui/lib/format'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { findActiveReservation, type Reservation } from '@/ui/lib/tables/reservations'
import { HALL, isReservable, readTables, type Table } from '@/ui/lib/tables/table'
import {
  addBatch,
  addTable,
  batchNumbers,
  deleteTableStatement,
  editTable,
  readTableUse,
  type Batch,
  type TableFields,
} from '@/ui/lib/tables/tableSetup'
import { disableTableStatement, enableTableStatement } from '@/ui/lib/tables/tableStatus'
import { TableStatus } from '@/ui/lib/tableState'

export const logged = entriesOf('桌台管理')

const described = ({ number, type, capacity }: Omit<CartTable, 'id'>) =>
  `桌台「${number}」（${type || HALL}，${capacity}人）`

const toggleWord = (table: Table) => (table.status === TableStatus.DISABLED ? '启用' : '停用')

export function buildTableActions(table: Table): RowAction[] {
  const isOccupied = table.status === TableStatus.OCCUPIED
  return [
    { key: 'edit', label: '编辑', primary: true, hidden: !canTableAction('edit') },
    {
      key: 'reserve',
      label: '预订',
      primary: true,
      hidden: table.status !== TableStatus.FREE || !isReservable(table),
    },
    {
      key: 'transfer',
      label: '转台',
      primary: true,
      hidden: !isOccupied || !canTableAction('transfer'),
    },
    { key: 'split', label: '拆分', hidden: !isOccupied || !canTableAction('split') },
    { key: 'toggle', label: toggleWord(table), hidden: !canTableAction('status') },
    {
      key: 'delete',
      label: '删除',
      type: 'danger',
      divided: true,
      hidden: !canTableAction('delete'),
    },
  ]
}

export function saveTable(table: Table | null, fields: TableFields): Promise<boolean> {
  const [word, result] = table ? ['编辑', '更新'] : ['新增', '新增']
  return changeTables({
    right: table ? 'table_edit' : 'table_create',
    write: table ? editTable(table, fields) : addTable(fields),
    failure: `${result}失败：`,
    ifTaken: `${result}失败：桌号「${fields.number}」已存在`,
    success: `${result}成功`,
    log: logged(`${word}桌台`, word + described(fields)),
  })
}

export const MOST_IN_BATCH = 100

export async function saveBatch(batch: Batch): Promise<boolean> {
  if (batch.end < batch.start) return refuse('结束编号不能小于起始编号')
  const numbers = batchNumbers(batch)
  const count = numbers.length
  if (count > MOST_IN_BATCH) {
    return refuse(`一次最多批量新增 ${MOST_IN_BATCH} 个桌台（当前 ${count} 个），请分批操作`)
  }
  return changeTables({
    right: 'table_create',
    async write() {
      const existing = (await readTables(dbQuery)).map(({ number }) => number)
      const taken = numbers.filter((number) => existing.includes(number))
      return taken.length ? fail('以下桌号已存在：', taken.join('、')) : addBatch(batch)
    },
    failure: '批量新增失败：',
    success: `成功新增 ${count} 个桌台`,
    log: logged(
      '批量新增桌台',
      `批量新增 ${count} 个桌台：${numbers[0]} ~ ${numbers.at(-1)}，${batch.capacity}人/桌`,
    ),
  })
}

const describeBooking = ({ reservation_time, customer_name }: Reservation) =>
  `该桌台 ${formatDate(reservation_time, 'MM-DD HH:mm')} 有 ${customer_name || '客人'} 的预订`

export async function toggleTableStatus(table: Table): Promise<boolean> {
  if (!(await checkPermission('table_status'))) return false
  if (table.status === TableStatus.OCCUPIED) {
    return refuse('该桌台有进行中的订单，请先结账或转台后再停用')
  }
  const word = toggleWord(table)
  const statement =
    table.status === TableStatus.DISABLED ? enableTableStatement : disableTableStatement
  return changeTables({
    question: { text: `确认${word}该桌台？` },
    async write() {
      const booking = word === '停用' && (await findActiveReservation(dbQuery, table.id))
      return booking
        ? refuse(`${describeBooking(booking)}，请先取消预订或改到其他桌台`)
        : statement(table.id)
    },
    failure: `${word}失败：`,
    success: `${word}成功`,
    log: logged(`${word}桌台`, `${word}桌台「${table.number}」`),
  })
}

export async function deleteTable(table: Table): Promise<boolean> {
  if (!(await checkPermission('table_delete'))) return false
  const failure = '删除失败：'
  const use = await readTableUse(dbQuery, table.id).catch((error) => failWithError(failure, error))
  if (!use) return false
  const { refusal, reservations } = use
  if (refusal) return refuse(refusal)
  const cascade = reservations ? `，级联删除 ${reservations} 条预订` : ''
  return changeTables({
    question: {
      text: reservations
        ? `该桌台还有 ${reservations} 条预订记录，删除桌台将一并删除！确认删除？`
        : '确认删除该桌台？删除后无法恢复',
      title: '警告',
      danger: true,
    },
    write: deleteTableStatement(table.id),
    failure,
    success: '删除成功',
    log: logged('删除桌台', `删除${described(table)}${cascade}`),
  })
}
