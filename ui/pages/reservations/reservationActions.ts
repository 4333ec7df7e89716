/*
 * Describes what staff can do with a reservation and its deposit, and leaves the doing to
 * changeTables: each action hands it a right, the statements to write, the messages and, where
 * money moves, a log entry. The statements are built from the reservation as the caller holds it,
 * so a row that has changed in the database since then makes the write fail.
 */
import { yuanText } from '@/common/money'
import { localNow } from '@/common/time'
import { getCurrentUserId } from '@/ui/core/staff/user'
import { changeTables } from '@/ui/core/tableChanges'
import {
  buildDepositCollectionStatements,
  buildDepositRefundStatements,
  depositChannel,
  holdsDeposit,
} from '@/ui/lib/tables/deposits'
import {
  cancelReservationStatements,
  confirmReservationStatement,
  type Reservation,
} from '@/ui/lib/tables/reservations'

export const guestOf = ({ customer_name, phone }: Reservation) => customer_name || phone

const named = (reservation: Reservation) => `预订 #${reservation.id}（${guestOf(reservation)}）`
const right = 'manage_reservation'

export const confirmReservation = (reservation: Reservation) =>
  changeTables({
    right,
    question: { text: `确认${named(reservation)}？`, title: '确认预订', type: 'info' },
    write: confirmReservationStatement(reservation.id),
    failure: '确认失败: ',
    success: '预订已确认',
  })

/**
 * There is no question to wait for, so the statements and their time are fixed right here.
 */
export const collectDeposit = (reservation: Reservation, method: string) =>
  changeTables({
    right,
    write: buildDepositCollectionStatements(reservation, method, getCurrentUserId(), localNow()),
    failure: '收押金失败: ',
    success: '押金已收取',
    log: {
      module: '预订管理',
      action: '收取押金',
      content: `${named(reservation)}收押金 ${yuanText(reservation.deposit)}（${method}）`,
    },
  })

const refundEntry = (reservation: Reservation) => ({
  module: '预订管理',
  action: '退还押金',
  content: `预订 #${reservation.id} 退押金 ${yuanText(reservation.deposit)}（${depositChannel(reservation.deposit_pay_method)}）`,
})

export function refundDeposit(reservation: Reservation) {
  const channel = depositChannel(reservation.deposit_pay_method)
  const amount = yuanText(reservation.deposit)
  return changeTables({
    right,
    question: {
      text: `退还${named(reservation)}押金 ${amount}？\n将按原收款渠道（${channel}）登记退款流水，请同步线下退款。`,
      title: '退还押金',
      confirm: '确认退还',
    },
    // As a function, this reads the time when changeTables calls it, not when the question is put
    // together.
    write: () => buildDepositRefundStatements(reservation, getCurrentUserId(), localNow()),
    failure: '退押金失败: ',
    success: '押金已退还',
    log: refundEntry(reservation),
  })
}

export function cancelReservation(reservation: Reservation) {
  // Decided once from the row passed in, so that question, success message and log agree. If a
  // deposit is collected in the meantime the cancellation is refused, and the message can't leave
  // out a refund.
  const isPaid = holdsDeposit(reservation)
  const refund = `\n已收押金 ${yuanText(reservation.deposit)} 将原路退回，请同步线下退款。`
  return changeTables({
    right,
    question: { text: `确定要取消${named(reservation)}吗？${isPaid ? refund : ''}` },
    write: () => cancelReservationStatements(reservation, getCurrentUserId(), localNow()),
    failure: '取消失败: ',
    success: isPaid ? '预订已取消，押金已登记退回' : '预订已取消',
    log: isPaid ? refundEntry(reservation) : undefined,
  })
}
