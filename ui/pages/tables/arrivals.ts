import { ElMessage } from 'element-plus'
import { yuanText } from '@/common/money'
import { localNow } from '@/common/time'
import { failWithError, succeed } from '@/ui/core/actions'
import { dbQuery, dbTransaction } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { generateOrderNo } from '@/ui/core/orderNo'
import { addLog } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { hasPermission } from '@/ui/core/staff/permissions'
import { getCurrentUserId } from '@/ui/core/staff/user'
import { announceTables, changeTables } from '@/ui/core/tableChanges'
import { formatDate } from '@/ui/lib/format'
import { memberRate, readCartMember } from '@/ui/lib/members/members'
import { toStoredRate } from '@/ui/lib/orders/orderRows'
import { DepositState, holdsDeposit } from '@/ui/lib/tables/deposits'
import {
  arrivalStatements,
  expireReservation,
  findArrivalOrder,
  findNextReservation,
  findOverdueReservations,
  getReservationGraceHours,
  type OverdueReservation,
  type Reservation,
} from '@/ui/lib/tables/reservations'
import type { Table } from '@/ui/lib/tables/table'
import { TableStatus } from '@/ui/lib/tableState'

function describeReservation(reservation: Reservation): string {
  const { customer_name, phone, people_count, deposit, deposit_paid, remark } = reservation
  const depositState =
    deposit_paid === DepositState.REFUNDED
      ? '已退'
      : deposit_paid
        ? '已收'
        : `未收，请到店后先收押金${hasPermission('menu_reservations') ? '' : '，由店长或老板在「预订管理」中收取'}`
  return [
    `客户：${customer_name || '未留姓名'}${phone && `（${phone}）`}`,
    `时间：${formatDate(reservation.reservation_time, 'MM-DD HH:mm')}`,
    people_count && `人数：${people_count} 人`,
    deposit && `押金：${yuanText(deposit)}（${depositState}）`,
    remark && `备注：${remark}`,
    `状态：${reservation.status === 0 ? '待确认' : '已确认'}`,
  ]
    .filter(Boolean)
    .join('\n')
}

export async function checkInReservation(
  reservation: Reservation,
  tableNumber: string,
): Promise<boolean> {
  if (!(await checkPermission('manage_reservation'))) return false
  if (await findArrivalOrder(dbQuery, reservation.id)) {
    announceTables()
    return succeed('已到店开台')
  }
  const rate = memberRate(await readCartMember(dbQuery, reservation.member_id))
  return changeTables({
    write: arrivalStatements(reservation, toStoredRate(rate), generateOrderNo(), localNow()),
    failure: '到店开台失败：',
    success: '已到店开台并创建挂单，可从收银台取单继续操作',
    log: {
      module: '预订管理',
      action: '到店开台',
      content: `预订到店开台：${reservation.customer_name ?? ''} 桌台 ${tableNumber}`,
    },
  })
}

/** Also for a free table: paying for lunch frees it, though guests are expected for dinner. */
export async function checkInFromMap(table: Table): Promise<void> {
  try {
    const hours = await getReservationGraceHours(dbQuery)
    const reservation = await findNextReservation(dbQuery, table.id, localNow(), hours)
    if (!reservation) {
      return void ElMessage.info(
        table.status === TableStatus.FREE
          ? '点击收银台进行点餐'
          : '该桌台暂无有效预订（状态可能未同步，将在刷新后校正）',
      )
    }
    const hasArrived = await confirmAction(describeReservation(reservation), {
      title: `桌台 ${table.number} 预订信息`,
      confirm: '客户到店',
      cancel: '关闭',
      type: 'info',
    })
    if (hasArrived) await checkInReservation(reservation, table.number)
  } catch (error) {
    failWithError('到店开台失败：', error)
  }
}

/** Guests who are late and have paid a deposit: only staff can say that they will not come. */
export async function readLateGuests(): Promise<OverdueReservation[]> {
  const hours = await getReservationGraceHours(dbQuery)
  return (await findOverdueReservations(dbQuery, localNow(), hours)).filter(holdsDeposit)
}

export const forfeitLateGuest = (reservation: OverdueReservation) =>
  changeTables({
    right: 'manage_reservation',
    question: {
      text: `确定没收 ${reservation.customer_name || reservation.phone} 的押金 ${yuanText(reservation.deposit)} 吗？预订将同时过期。`,
      title: '没收押金',
      danger: true,
    },
    write: () => expireReservation(reservation, getCurrentUserId(), localNow()),
    failure: '没收押金失败：',
    success: '押金已没收',
    log: {
      module: '预订管理',
      action: '没收押金',
      content: `预订 #${reservation.id} 爽约，没收押金 ${yuanText(reservation.deposit)}`,
    },
  })

/**
 * Ends the reservations whose guests never came, but for those with a deposit, and counts them. What
 * fails waits for the next run.
 */
export async function expireOverdueReservations(): Promise<number> {
  let expired = 0
  try {
    const hours = await getReservationGraceHours(dbQuery)
    for (const reservation of await findOverdueReservations(dbQuery, localNow(), hours)) {
      if (holdsDeposit(reservation)) continue
      const reply = await dbTransaction(
        expireReservation(reservation, getCurrentUserId(), localNow()),
      )
      if (reply.success) expired++
    }
    const content = `巡检过期 ${expired} 条预订（宽限 ${hours} 小时）`
    if (expired) void addLog({ module: '预订管理', action: '爽约巡检', content })
  } catch (error) {
    console.error('爽约巡检失败:', error)
  }
  return expired
}
