/*
 * Runs the reservation actions against a dining room with a real SQL database, and checks the
 * stored rows, the table statuses and the messages told to staff. Each test gets a fresh room at
 * 10:00 on a fixed day, and most bookings are for 18:00 on table 1 with a deposit of 100. Time
 * moves only through setClock, which is how grace periods are tested to the second. Later tests
 * put a second window or a lost answer between reading and writing, where a step must neither
 * overwrite nor repeat anything.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { openDiningRoom, type DiningRoom } from '@/testing/diningRoom'
import { loseAnswer } from '@/testing/pageBridge'
import { addReservation, updateReservation } from '@/ui/components/reservations/saveReservation'
import { useMemberLookup } from '@/ui/components/reservations/useMemberLookup'
import { dbQuery } from '@/ui/core/database'
import { readOrderDeposit } from '@/ui/lib/tables/deposits'
import type { Booking, Reservation } from '@/ui/lib/tables/reservations'
import { readTables } from '@/ui/lib/tables/table'
import {
  checkInFromMap,
  expireOverdueReservations,
  forfeitLateGuest,
  readLateGuests,
} from '@/ui/pages/tables/arrivals'
import {
  cancelReservation,
  collectDeposit,
  confirmReservation,
  refundDeposit,
} from './reservationActions'

/**
 * Local time in the same form as the database keeps it, so one helper serves for input, clock and
 * expected values.
 */
const at = (time: string) => `2026-03-01 ${time}`
const setClock = (time: string) => vi.setSystemTime(new Date(at(time)))

let room: DiningRoom
// Only Date is faked. Real timers go on running, so awaited work finishes while the clock stands
// still.
beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  setClock('10:00:00')
  room = openDiningRoom()
})
afterEach(() => vi.useRealTimers())

const booking = (changes: Partial<Booking> = {}): Booking => ({
  table_id: 1,
  phone: '13800000001',
  customer_name: '王芳',
  reservation_time: at('18:00:00'),
  people_count: 5,
  deposit: 100,
  remark: '',
  ...changes,
})
/**
 * Resolves to whether the booking was accepted, which the grace test relies on.
 */
const book = (changes?: Partial<Booking>) => addReservation(booking(changes), 'A1', true)
/**
 * Reads the row anew at each call. A test that wants an outdated row has to keep an earlier
 * result.
 */
const stored = (id = 1) =>
  room.rows<Reservation>(`SELECT * FROM table_reservations WHERE id = ${id}`)[0]
const payments = () => room.rows('SELECT * FROM payment_transactions')
const arrive = () => checkInFromMap(room.table(1))

describe('booking', () => {
  // The second booking has the same phone, so it is told without the registration and points to
  // the same member.
  test('registers a guest once, whatever the length of the phone, and reserves the table', async () => {
    await book({ phone: '4001234567' })
    await book({ phone: '4001234567', table_id: 2 })
    expect(room.told).toEqual(['预订创建成功，已自动注册为会员', '预订创建成功'])
    const [member] = room.rows('SELECT * FROM members')
    expect(member).toMatchObject({ name: '王芳', level: '普通会员' })
    expect([stored(1).member_id, stored(2).member_id]).toEqual([member.id, member.id])
    expect(room.statuses()).toEqual([2, 2, 0, 0])
  })

  // Each row books table 1 for 18:00 and then again. With 2 hours, 19:59 is 1:59 away and refused,
  // while 16:00 is exactly 2 hours away and fits; with 1.5 hours, 19:30 just fits. A setting of 0
  // doesn't lift the rule, as 16:01 is still refused, and one that is no number still lets 20:00
  // through. 09:59 is far enough from 18:00 but already past at 10:00.
  test.each([
    ['2', '19:59:00', false],
    ['2', '16:00:00', true],
    ['1.5', '19:30:00', true],
    ['0', '16:01:00', false],
    ['abc', '20:00:00', true],
    ['2', '09:59:00', false],
  ])('with the grace "%s", beside 18:00 and at %s: %s', async (hours, time, booked) => {
    room.db.exec(`UPDATE settings SET value = '${hours}' WHERE key = 'reservation_expire_hours'`)
    await book()
    expect(await book({ reservation_time: at(time) })).toBe(booked)
  })

  test('an edit keeps a deposit collected meanwhile, and hands the table over', async () => {
    await book()
    // Kept from before the collection, like a form left open: this row still says that no deposit
    // is paid.
    const opened = stored()
    await collectDeposit(opened, 'cash')
    // The form asks for 300, but 100 has been collected by now, and that sum stays.
    await updateReservation(opened, booking({ deposit: 300 }))
    await updateReservation(opened, booking({ table_id: 2 }))
    expect(stored()).toMatchObject({ deposit: 100, table_id: 2 })
    expect(room.statuses()).toEqual([0, 2, 0, 0])

    // Table 3 is occupied at 10:00, yet 18:00 is 8 hours off, so the booking may move there.
    room.db.exec('UPDATE tables SET status = 1 WHERE id = 3')
    await updateReservation(stored(), booking({ table_id: 3 }))
    expect([room.told.at(-1), stored().table_id]).toEqual(['预订更新成功', 3])
    // Now 18:00 is only 1.5 hours off. Changing the number of guests still works, because table
    // and time stay as they were.
    setClock('16:30:00')
    await updateReservation(stored(), booking({ table_id: 3, people_count: 8 }))
    expect([room.told.at(-1), stored().people_count]).toEqual(['预订更新成功', 8])
    // A new time is checked again: 18:29 is 1:59 after 16:30, just inside the 2 hours.
    await updateReservation(stored(), booking({ table_id: 3, reservation_time: at('18:29:00') }))
    expect(room.told.at(-1)).toBe('该桌台正在使用中，2 小时内不能预订，请更换桌台或时间')
  })

  // At 18:00 the stored time is no longer in the future. It passes as long as it is unchanged,
  // whereas a move to 17:30 is refused and leaves the row alone.
  test('guests who are due can still be counted anew, but not be booked for earlier', async () => {
    await book()
    setClock('18:00:00')
    await updateReservation(stored(), booking({ people_count: 8 }))
    await updateReservation(stored(), booking({ reservation_time: at('17:30:00') }))
    expect(room.told.slice(-2)).toEqual(['预订更新成功', '预订时间必须晚于当前时间'])
    expect(stored()).toMatchObject({ people_count: 8, reservation_time: at('18:00:00') })
  })

  test('the late answer for an earlier phone fills in no name', async () => {
    await book()
    const found = vi.fn()
    const { member, lookUp } = useMemberLookup(found)
    // The second number is one digit short and replaces the first while that is still being looked
    // up. The answer for the first must then neither set the member nor call found.
    await Promise.all([lookUp('13800000001'), lookUp('1380000000')])
    expect([member.value, found.mock.calls]).toEqual([null, []])
  })
})

test('a cancellation gives the deposit back, and the table once nobody else is expected', async () => {
  await book()
  // The second booking, for noon on the same table, is what keeps the table reserved after the
  // first is cancelled.
  await book({ reservation_time: at('12:00:00') })
  await collectDeposit(stored(), 'wechat')
  setClock('11:00:00')
  await cancelReservation(stored())
  // The columns that the collection and the refund have in common. The refund is a row of its own
  // with its own number and leaves the first one as it was.
  const both = { order_no: 'RESV1', pay_method: 'wechat', amount: 100, status: 'success' }
  expect(payments()).toMatchObject([
    {
      ...both,
      transaction_no: 'DEP1',
      trade_type: 'deposit',
      pay_time: at('10:00:00'),
      refund_amount: 0,
    },
    {
      ...{ ...both, transaction_no: 'DEPREF1', trade_type: 'deposit_refund', pay_time: null },
      ...{ refund_amount: 100, refund_no: 'DEPREF1', refund_time: at('11:00:00') },
    },
  ])
  // Cancelled and refunded, while the table stays reserved for noon.
  expect([stored(), room.table(1)]).toMatchObject([{ status: 3, deposit_paid: 3 }, { status: 2 }])
  // The noon booking never had its deposit collected, so no third payment appears, and the table
  // is free.
  await cancelReservation(stored(2))
  expect([room.table(1).status, payments().length]).toEqual([0, 2])
})

test('guests who never came lose their table after the grace, and a deposit when staff say so', async () => {
  await book()
  await book({ table_id: 2 })
  // Only the first of the two bookings has a paid deposit, and that decides how each of them ends.
  await collectDeposit(stored(), 'alipay')
  setClock('20:00:00')
  // Exactly 2 hours after 18:00 is still within the grace; one second later is not.
  expect(await expireOverdueReservations()).toBe(0)
  setClock('20:00:01')
  // One and not two: the booking with a paid deposit is left open until staff decide on it.
  expect(await expireOverdueReservations()).toBe(1)
  expect(stored()).toMatchObject({ status: 0, deposit_paid: 1 })
  const [late] = await readLateGuests()
  // Staff's decision closes the reservation, marks the deposit as forfeited and adds a payment row
  // with the channel it was collected through.
  await forfeitLateGuest(late)
  expect([stored(1), stored(2)]).toMatchObject([
    { status: 4, deposit_paid: 4 },
    { status: 4, deposit_paid: 0 },
  ])
  expect(payments().slice(1)).toMatchObject([
    {
      transaction_no: 'DEPFORF1',
      trade_type: 'deposit_forfeit',
      pay_method: 'alipay',
      amount: 100,
      pay_time: at('20:00:01'),
    },
  ])
  expect(room.statuses()).toEqual([0, 0, 0, 0])
})

// The noon booking was made second but is due first, so the first arrival opens the order for
// reservation 2. Once that is completed and the table free, the next arrival takes reservation 1
// and its 5 guests.
test('the evening guests arrive at a table that lunch has left free', async () => {
  await book()
  await book({ reservation_time: at('12:00:00') })
  await arrive()
  room.db.exec(`UPDATE orders SET status = 'completed'; UPDATE tables SET status = 0`)
  await arrive()
  expect(room.rows('SELECT * FROM orders')).toMatchObject([
    { reservation_id: 2 },
    { reservation_id: 1, status: 'pending', guest_count: 5, updated_at: at('10:00:00') },
  ])
  // Nobody has booked table 2, so there is only a hint and no order.
  await checkInFromMap(room.table(2))
  expect(room.told.at(-1)).toBe('点击收银台进行点餐')
})

test('a member who booked pays at the rate of the level', async () => {
  // The booking itself registers the guest as a member, who is then given level 9.
  await book()
  room.db.exec(`INSERT INTO member_levels (id, name, discount) VALUES (9, '黑卡', 0.85);
                UPDATE members SET level_id = 9`)
  await arrive()
  expect(room.rows('SELECT discount_rate FROM orders')).toEqual([{ discount_rate: 0.85 }])
})

// While the order of the seated guests exists the refund is refused. Once it is merged away the
// refund goes through, and a second try finds the deposit already refunded and adds no payment.
test('a deposit can be refunded after the arrival only when its order is gone', async () => {
  await book()
  await collectDeposit(stored(), 'cash')
  await arrive()
  expect(await refundDeposit(stored())).toBe(false)
  room.db.exec(`UPDATE orders SET status = 'merged'`)
  expect(await refundDeposit(stored())).toBe(true)
  expect(await refundDeposit(stored())).toBe(false)
  expect(payments().map((row) => row.transaction_no)).toEqual(['DEP1', 'DEPREF1'])
})

test('a deposit is collected from seated guests while their bill is open, and goes off it', async () => {
  await book()
  await arrive()
  await collectDeposit(stored(), 'cash')
  const [{ order_no }] = room.rows<{ order_no: string }>('SELECT order_no FROM orders')
  // The deposit is found through the number of the order, although it was collected after the
  // order was opened.
  expect(await readOrderDeposit(dbQuery, order_no)).toMatchObject({ deposit: 100 })

  await book({ table_id: 2 })
  await checkInFromMap(room.table(2))
  // This completes the orders of both tables. With the bill closed, a deposit can no longer be
  // collected for the second reservation.
  room.db.exec(`UPDATE orders SET status = 'completed'`)
  expect(await collectDeposit(stored(2), 'cash')).toBe(false)
})

test('a refunded deposit is agreed on and collected anew, under numbers of its own', async () => {
  await book()
  await collectDeposit(stored(), 'cash')
  await refundDeposit(stored())
  // After the refund the sum is open again, so here 300 is taken over, unlike in the edit of a
  // deposit still held.
  await updateReservation(stored(), booking({ deposit: 300 }))
  await collectDeposit(stored(), 'wechat')
  await cancelReservation(stored())
  // The second round gets the suffix _2 for both collection and refund, so its numbers don't clash
  // with those of the first.
  expect(payments().map((row) => [row.transaction_no, row.amount])).toEqual([
    ['DEP1', 100],
    ['DEPREF1', 100],
    ['DEP1_2', 300],
    ['DEPREF1_2', 300],
  ])
})

test('a booking holds its table only around its time', async () => {
  const status = async () => (await readTables(dbQuery))[0].status
  await book()
  // Eight hours ahead the table still counts as free. At 16:00:01, less than 2 hours before 18:00,
  // it is reserved.
  expect(await status()).toBe(0)
  setClock('16:00:01')
  expect(await status()).toBe(2)
  // Lunch has left it free.
  room.db.exec('UPDATE tables SET status = 0')
  // The stored status was just set to 0, so the 2 comes from the booking and not from that column.
  expect(await status()).toBe(2)
})

test('no step is booked twice when its answer was lost', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  // The first run has its answer lost and the second is the retry of someone who saw a failure.
  // Both work from the same input.
  async function twice(step: () => Promise<unknown>) {
    loseAnswer()
    await step()
    await step()
  }
  await twice(book)
  // Read once, so that each retry starts from the outdated row a window would still show.
  const shown = stored()
  await twice(() => collectDeposit(shown, 'cash'))
  await twice(() => refundDeposit(shown))
  await twice(arrive)
  expect(payments().map((row) => row.transaction_no)).toEqual(['DEP1', 'DEPREF1'])
  // No second reservation exists, and there is one order for the one arrival.
  expect([stored(2), room.rows('SELECT 1 FROM orders').length]).toEqual([undefined, 1])
})

/**
 * Without a WHERE this changes every reservation; the tests that use it have just one.
 */
const change = (columns: string) => `UPDATE table_reservations SET ${columns}`
const notCollected = '收押金失败: 押金收取失败（可能已收/已过期/无押金），请刷新后重试'
const notCancelled = '取消失败: 取消失败（预订状态已变化），请刷新后重试'

// Each case names what another window changes, the action that comes too late and the message
// staff get. Even a new deposit sum or table is enough to stop an action, not only a new status.
test.each<[meanwhile: string, action: (row: Reservation) => Promise<unknown>, told: string]>([
  [change('status = 4'), confirmReservation, '确认失败: 预订状态已变化，请刷新后重试'],
  [change('status = 4'), (row) => collectDeposit(row, 'cash'), notCollected],
  [change('deposit = 300'), (row) => collectDeposit(row, 'cash'), notCollected],
  [change('status = 2'), cancelReservation, notCancelled],
  [change('deposit_paid = 1'), cancelReservation, notCancelled],
  [change('table_id = 2'), cancelReservation, notCancelled],
  [
    change('status = 3'),
    (row) => updateReservation(row, booking({ table_id: 2 })),
    '预订更新失败：预订状态已变化（可能已到店或已取消），请刷新后重试',
  ],
  [
    change('status = 3'),
    arrive,
    '到店开台失败：预订状态已变化（可能已取消或已到店），请刷新后重试',
  ],
  [
    'UPDATE tables SET status = 1',
    arrive,
    '到店开台失败：桌台状态已变化（可能已被占用），请刷新后重试',
  ],
])('another window was quicker with %s', async (meanwhile, action, told) => {
  await book()
  expect(await room.outrun(meanwhile, () => action(stored()))).toEqual({ wrote: false, told })
})

test('a reservation that was put off meanwhile does not expire', async () => {
  await book()
  // Three hours after 18:00 the booking is overdue, but 22:00 is still to come, so nothing may be
  // written.
  setClock('21:00:00')
  const putOff = change(`reservation_time = '${at('22:00:00')}'`)
  expect(await room.outrun(putOff, expireOverdueReservations)).toMatchObject({ wrote: false })
})
