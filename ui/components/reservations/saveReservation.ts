/*
 * Saves new and edited reservations. Both paths hand `changeTables` a `write` step that first puts
 * the booking through `isTimeFree`, then looks up the phone among the members and builds the
 * change. Logging and the success message come only after that change is done, and a new booking
 * is also announced by a notification.
 */
import { sameId } from '@/common/id'
import { localNow } from '@/common/time'
import { refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { createNotification } from '@/ui/core/notifications'
import { addLog } from '@/ui/core/staff/operationLog'
import { changeTables } from '@/ui/core/tableChanges'
import { formatDate } from '@/ui/lib/format'
import {
  createReservation,
  editReservation,
  findBookedId,
  findMemberByPhone,
  findReservationConflicts,
  getReservationGraceHours,
  isTakenUntil,
  type Booking,
  type Reservation,
} from '@/ui/lib/tables/reservations'

/**
 * Answers true for a bookable time, otherwise shows one warning and answers false. Without
 * `stored` the booking counts as new.
 */
async function isTimeFree(booking: Booking, stored?: Reservation): Promise<boolean> {
  // An edit that keeps its time passes even when that time is already past, so a late guest's
  // entry can still be corrected. A new booking has no stored time to match and is always checked;
  // a time equal to now is refused too.
  const isNewTime = booking.reservation_time !== stored?.reservation_time
  if (isNewTime && booking.reservation_time <= localNow()) return refuse('预订时间必须晚于当前时间')
  const hours = await getReservationGraceHours(dbQuery)
  const [other] = await findReservationConflicts(dbQuery, { ...booking, id: stored?.id }, hours)
  if (other) {
    return refuse(
      `该桌台 ${other.reservation_time} 已有 ${other.customer_name} 的预订（${hours} 小时窗口内冲突），请更换桌台或时间`,
    )
  }
  // Changing only the name or the number of people skips the question whether the table is in use;
  // another time or another table asks it.
  const isMoved = isNewTime || !sameId(stored?.table_id, booking.table_id)
  const isTaken = isMoved && (await isTakenUntil(dbQuery, booking, hours))
  return !isTaken || refuse(`该桌台正在使用中，${hours} 小时内不能预订，请更换桌台或时间`)
}

async function announce(booking: Booking, tableNumber: string) {
  const { customer_name, phone, people_count, reservation_time, table_id } = booking
  const time = formatDate(reservation_time, 'MM-DD HH:mm')
  // A rejected search for the new id becomes null, so the notification is still created.
  await createNotification({
    type: 'system',
    title: '新增预订',
    content: `${customer_name}（${phone}）预订了${tableNumber}，${people_count}人，时间：${time}`,
    extraData: { reservation_id: await findBookedId(dbQuery, booking).catch(() => null), table_id },
  })
}

export async function addReservation(
  booking: Booking,
  tableNumber: string,
  autoRegister: boolean,
): Promise<boolean> {
  // Set inside `write`, which can only hand back the change itself, and read again below for the
  // log and the message.
  let isMember = false
  const done = await changeTables({
    right: 'manage_reservation',
    async write() {
      if (!(await isTimeFree(booking))) return false
      isMember = !!(await findMemberByPhone(dbQuery, booking.phone))
      // Registers a member only if the phone has none yet, even when `autoRegister` is on.
      return createReservation(booking, autoRegister && !isMember, localNow())
    },
    failure: '预订创建失败：',
  })
  if (!done) return false

  const guest = `${booking.customer_name}（${booking.phone}）`
  const registered = autoRegister && !isMember
  if (registered) {
    void addLog({
      module: '会员管理',
      action: '自动注册会员',
      content: `预订时自动注册会员：${guest}`,
    })
  }
  const mark = registered ? '（已自动注册会员）' : isMember ? '（会员）' : ''
  // Not awaited: the reservation is already stored, and its success doesn't depend on the
  // notification.
  void announce(booking, tableNumber)
  return succeed(registered ? '预订创建成功，已自动注册为会员' : '预订创建成功', {
    module: '预订管理',
    action: '创建预订',
    content: `创建预订：${guest}${mark}，桌台：${tableNumber}，时间：${booking.reservation_time}`,
  })
}

export async function updateReservation(stored: Reservation, booking: Booking): Promise<boolean> {
  let isMember = false
  const done = await changeTables({
    right: 'manage_reservation',
    async write() {
      if (!(await isTimeFree(booking, stored))) return false
      // Editing registers nobody; the answer only adds the member mark to the log entry.
      isMember = !!(await findMemberByPhone(dbQuery, booking.phone))
      return editReservation(stored, booking)
    },
    failure: '预订更新失败：',
  })
  if (!done) return false

  return succeed('预订更新成功', {
    module: '预订管理',
    action: '更新预订',
    content: `更新预订：${booking.customer_name}${isMember ? '（会员）' : ''}`,
  })
}
