/*
 * Reads reservations and builds the statements that take one from booking through confirmation to
 * arrival, cancellation or expiry. The readers query at once; the builders return statements for
 * the caller to run in the given order. Editing, cancelling, expiry and arrival share
 * changeActive, which matches no row once the booking has ended or moved to another table since it
 * was read. Deposits and the table's stored status change in the same list, so that they follow
 * the booking.
 */
import { sameId, type Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { registerMember } from '@/ui/lib/members/accounts'
import { readRow, readRows } from '@/ui/lib/read'
import { insertInto, isOpenSql, mustChangeRow, updateRows, type SqlRow } from '@/ui/lib/sql'
import { graceHoursSql, isActiveReservationSql, TableStatus } from '@/ui/lib/tableState'
import {
  buildDepositRefundStatements,
  forfeitDeposit,
  hasOpenOrderSql,
  holdsDeposit,
  holdsDepositSql,
  isCollectableSql,
  type Deposit,
} from './deposits'
import { reserveTableStatement, seatReservationStatement } from './tableStatus'

/** A row of `table_reservations`. */
export interface Reservation extends Deposit {
  table_id: Id
  member_id: Id | null
  phone: string
  customer_name: string | null
  /**
   * Null or 0 counts as one guest when the order is opened on arrival.
   */
  people_count: number | null
  /**
   * Local time as text. unixepoch reads it as UTC, which does no harm while it is subtracted from
   * another local time.
   */
  reservation_time: string
  remark: string | null
  /** 0 to confirm, 1 confirmed, 2 arrived, 3 cancelled, 4 expired. */
  status: number
}

/**
 * The same rule as isActiveReservationSql, for rows already read; the two must change together.
 */
export const isActive = ({ status }: Reservation): boolean => status === 0 || status === 1

export interface ListedReservation extends Reservation {
  /**
   * Null when no table has the reservation's table_id.
   */
  table_number: string | null
  /** Its deposit is waiting for that order's checkout. */
  has_open_order: number
}

/** All that somebody still waits for, and the newest of the others. */
export const readReservations = (query: QueryRows) =>
  readRows<ListedReservation>(
    query,
    `SELECT *, (SELECT number FROM tables WHERE id = table_id) AS table_number,
            ${hasOpenOrderSql} AS has_open_order
     FROM table_reservations
     WHERE ${isActiveReservationSql} OR ${holdsDepositSql} OR ${hasOpenOrderSql}
       OR id IN (SELECT id FROM table_reservations ORDER BY reservation_time DESC LIMIT 100)
     ORDER BY reservation_time DESC`,
  )

/**
 * A SELECT without FROM gives one row, and COALESCE puts 2 where the setting is missing or not
 * above 0, so neither the row nor the number can be absent.
 */
export const getReservationGraceHours = async (query: QueryRows): Promise<number> =>
  (await readRow<{ hours: number }>(query, `SELECT ${graceHoursSql} AS hours`))!.hours

/**
 * Positive once the reservation's time has passed. Dividing by 3600.0 keeps fractions, where whole
 * numbers would turn 90 minutes into 1 hour. Each use needs a parameter of its own.
 */
const hoursSinceSql = '(unixepoch(?) - unixepoch(reservation_time)) / 3600.0'

/**
 * A new booking has no id, and `id IS NOT NULL` then lets every stored row through, whereas `<>`
 * would match none. The distance must be less than the grace: with 2 hours, 18:00 clashes with
 * 19:59 but not with 20:00.
 */
export const findReservationConflicts = (
  query: QueryRows,
  wanted: { id?: Id; table_id: Id; reservation_time: string },
  graceHours: number,
) =>
  readRows<Reservation>(
    query,
    `SELECT * FROM table_reservations
     WHERE table_id = ? AND ${isActiveReservationSql} AND id IS NOT ? AND ABS(${hoursSinceSql}) < ?`,
    [wanted.table_id, wanted.id ?? null, wanted.reservation_time, graceHours],
  )

/**
 * Sorted from the earliest, on whatever day, and so including those that are overdue.
 */
export const findActiveReservation = (query: QueryRows, tableId: Id) =>
  readRow<Reservation>(
    query,
    `SELECT * FROM table_reservations
     WHERE table_id = ? AND ${isActiveReservationSql} ORDER BY reservation_time`,
    [tableId],
  )

/** The guests who are expected next at a table: today, or around midnight. */
export const findNextReservation = (query: QueryRows, tableId: Id, now: string, hours: number) =>
  readRow<Reservation>(
    query,
    `SELECT * FROM table_reservations
     WHERE table_id = ? AND ${isActiveReservationSql} AND ${hoursSinceSql} <= ?
       AND (date(reservation_time) = date(?) OR ${hoursSinceSql} > -?)
     ORDER BY reservation_time`,
    [tableId, now, hours, now, now, hours],
  )

export interface OverdueReservation extends Reservation {
  table_number: string
}

/**
 * The counterpart of findNextReservation: with 2 hours of grace a booking for 18:00 is still
 * expected at exactly 20:00 and overdue from the next second.
 */
export const findOverdueReservations = (query: QueryRows, now: string, hours: number) =>
  readRows<OverdueReservation>(
    query,
    `SELECT *, (SELECT number FROM tables WHERE id = table_id) AS table_number
     FROM table_reservations WHERE ${isActiveReservationSql} AND ${hoursSinceSql} > ? ORDER BY reservation_time`,
    [now, hours],
  )

/** Whether guests sit there now who would hardly be gone by then. */
export const isTakenUntil = async (
  query: QueryRows,
  wanted: { table_id: Id; reservation_time: string },
  graceHours: number,
): Promise<boolean> =>
  !!(await readRow(
    query,
    `SELECT 1 FROM tables WHERE id = ? AND (status = ${TableStatus.OCCUPIED}
         OR id IN (SELECT table_id FROM orders WHERE ${isOpenSql}))
       AND (unixepoch(?) - unixepoch(?)) / 3600.0 < ?`,
    [wanted.table_id, wanted.reservation_time, localNow(), graceHours],
  ))

/** The table stays reserved for its other reservations. */
export const releaseReservedTableStatement = (tableId: Id, id: Id): GuardedStatement => ({
  sql: `UPDATE tables SET status = 0 WHERE id = ? AND status = 2 AND NOT EXISTS (
          SELECT 1 FROM table_reservations WHERE table_id = tables.id AND ${isActiveReservationSql} AND id <> ?)`,
  params: [tableId, id],
})

/** Changes an active reservation whose table, and whatever else is relied on, is as it was read. */
const changeActive = (
  reservation: Reservation,
  row: SqlRow,
  errorMessage: string,
  reliedOn: (keyof Reservation)[] = [],
): GuardedStatement => {
  // The table is compared too, because the statements that accompany the change act on the
  // table_id that was read. IS also matches null with null, which `=` would not.
  const columns = ['id', 'table_id', ...reliedOn] as const
  return mustChangeRow(
    updateRows('table_reservations', row, {
      sql: [isActiveReservationSql, ...columns.map((column) => `${column} IS ?`)].join(' AND '),
      params: columns.map((column) => reservation[column]),
    }),
    errorMessage,
  )
}

/**
 * The field names are column names: bookedColumns spreads a booking straight into the row that is
 * written.
 */
export interface Booking {
  table_id: Id
  phone: string
  customer_name: string
  reservation_time: string
  people_count: number
  deposit: number
  remark: string
}

export interface BookingMember {
  name: string | null
  level_name: string | null
  balance: number | null
  points: number | null
}

export const findMemberByPhone = (query: QueryRows, phone: string) =>
  readRow<BookingMember>(
    query,
    `SELECT m.name, m.balance, m.points, l.name AS level_name
     FROM members m LEFT JOIN member_levels l ON l.id = m.level_id WHERE m.phone = ?`,
    [phone],
  )

/** The phone alone decides whose reservation it is. */
const bookedColumns = (booking: Booking): SqlRow => ({
  ...booking,
  member_id: { sql: '(SELECT id FROM members WHERE phone = ?)', params: [booking.phone] },
})

/**
 * The member comes first because the booking looks up its member_id by phone; in the opposite
 * order a newly registered guest's booking would be stored without a member.
 */
export function createReservation(
  booking: Booking,
  registers: boolean,
  now: string,
): GuardedStatement[] {
  const member = registerMember({ phone: booking.phone, name: booking.customer_name }, now)
  return [
    ...(registers ? [mustChangeRow(member, '自动注册会员失败')] : []),
    mustChangeRow(insertInto('table_reservations', bookedColumns(booking)), '创建预订失败'),
    reserveTableStatement(booking.table_id),
  ]
}

/**
 * MAX gives a row even when nothing matches, with a null id. If the same phone holds the same
 * table and time twice, the highest id is taken.
 */
export const findBookedId = async (query: QueryRows, booking: Booking) =>
  (
    await readRow<{ id: Id | null }>(
      query,
      `SELECT MAX(id) AS id FROM table_reservations
       WHERE phone = ? AND reservation_time = ? AND table_id = ?`,
      [booking.phone, booking.reservation_time, booking.table_id],
    )
  )?.id ?? null

export function editReservation(stored: Reservation, booking: Booking): GuardedStatement[] {
  // It may have been collected since the form opened.
  const deposit = {
    sql: `IIF(${isCollectableSql}, ?, deposit)`,
    params: [booking.deposit],
  }
  // `deposit` stands after the spread so that it replaces the form's plain amount. If 50 was
  // collected meanwhile and the form says 80, the row keeps 50 and the other changes still go
  // through.
  const edit = changeActive(
    stored,
    { ...bookedColumns(booking), deposit },
    '预订状态已变化（可能已到店或已取消），请刷新后重试',
  )
  // On the same table there is nothing to release or to reserve.
  if (sameId(stored.table_id, booking.table_id)) return [edit]
  // The old table is freed only if no other active booking wants it.
  return [
    edit,
    releaseReservedTableStatement(stored.table_id, stored.id),
    reserveTableStatement(booking.table_id),
  ]
}

/**
 * Only a reservation with status 0 can be confirmed; a second confirmation changes no row and so
 * fails with the message.
 */
export const confirmReservationStatement = (id: Id): GuardedStatement => ({
  sql: 'UPDATE table_reservations SET status = 1 WHERE id = ? AND status = 0',
  params: [id],
  minChanges: 1,
  errorMessage: '预订状态已变化，请刷新后重试',
})

/** Staff hand back the deposit that they were shown, so it must still be in that state. */
export const cancelReservationStatements = (
  reservation: Reservation,
  operatorId: Id | null,
  now: string,
): GuardedStatement[] => [
  changeActive(reservation, { status: 3 }, '取消失败（预订状态已变化），请刷新后重试', [
    'deposit_paid',
  ]),
  ...(holdsDeposit(reservation) ? buildDepositRefundStatements(reservation, operatorId, now) : []),
  releaseReservedTableStatement(reservation.table_id, reservation.id),
]

/**
 * The time must be as it was read, so a booking that was postponed in the meantime does not
 * expire. The deposit needs no check beforehand, since forfeiting does nothing where none is held.
 */
export const expireReservation = (
  reservation: Reservation,
  operatorId: Id | null,
  now: string,
): GuardedStatement[] => [
  changeActive(reservation, { status: 4 }, '预订状态已变化', ['reservation_time']),
  ...forfeitDeposit(reservation, operatorId, now),
  releaseReservedTableStatement(reservation.table_id, reservation.id),
]

/**
 * Finds the order that arrivalStatements opened, by its reservation_id, as long as that order is
 * open.
 */
export const findArrivalOrder = (query: QueryRows, id: Id) =>
  readRow<{ order_no: string }>(
    query,
    `SELECT order_no FROM orders WHERE ${isOpenSql} AND reservation_id = ?`,
    [id],
  )

/** Opens an empty held order at the member's rate, through which the checkout will find the deposit. */
export const arrivalStatements = (
  reservation: Reservation,
  discountRate: number,
  orderNo: string,
  now: string,
): GuardedStatement[] => [
  seatReservationStatement(reservation.table_id),
  changeActive(reservation, { status: 2 }, '预订状态已变化（可能已取消或已到店），请刷新后重试'),
  insertInto('orders', {
    order_no: orderNo,
    table_id: reservation.table_id,
    member_id: reservation.member_id,
    guest_count: reservation.people_count || 1,
    reservation_id: reservation.id,
    discount_rate: discountRate,
    original_amount: 0,
    final_amount: 0,
    status: 'pending',
    order_time: now,
    updated_at: now,
  }),
]
