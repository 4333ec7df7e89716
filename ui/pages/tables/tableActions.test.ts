import { beforeEach, expect, test } from 'vitest'
import { openDiningRoom, type DiningRoom } from '@/testing/diningRoom'
import { deleteTable, saveBatch, toggleTableStatus } from './tableActions'

let room: DiningRoom
beforeEach(() => void (room = openDiningRoom()))

const sell = (status: string) =>
  `INSERT INTO orders (order_no, table_id, status) VALUES ('A', 1, '${status}')`
const reserve = (depositState: number) =>
  `INSERT INTO table_reservations (table_id, phone, reservation_time, deposit, deposit_paid)
   VALUES (1, '1', '2026-01-01 18:00:00', 50, ${depositState})`

test.each([
  ['该桌台有进行中的订单，请先结账或转台后再删除', sell('pending'), 4],
  ['该桌台存在历史订单，为保证营业数据可追溯不能删除，可改为停用', sell('cancelled'), 4],
  ['该桌台有已收押金的预订，请先退还押金', reserve(1), 4],
  ['删除成功', reserve(3), 3],
])('deleting a table: %s', async (told, past, left) => {
  room.db.exec(past)
  await deleteTable(room.table(1))
  expect([room.told, room.statuses().length]).toEqual([[told], left])
})

test('a deposit collected while the question stands keeps the table', async () => {
  expect(await room.outrun(reserve(1), () => deleteTable(room.table(1)))).toMatchObject({
    wrote: false,
  })
})

test('a table that somebody has booked cannot be disabled', async () => {
  room.db.exec(reserve(0))
  await toggleTableStatus(room.table(1))
  expect(room.told).toEqual(['该桌台 01-01 18:00 有 客人 的预订，请先取消预订或改到其他桌台'])
  const told = '停用失败：桌台正在使用中，请先结账或转台后再停用'
  expect(await room.outrun(reserve(0), () => toggleTableStatus(room.table(2)))).toMatchObject({
    told: '停用成功',
  })
  room.db.exec('DELETE FROM table_reservations')
  expect(await room.outrun(reserve(0), () => toggleTableStatus(room.table(1)))).toEqual({
    wrote: false,
    told,
  })
})

test('a batch is set out in rows of five, and names the numbers that are taken', async () => {
  const batch = { prefix: 'B', start: 1, end: 100, capacity: 2 }
  await saveBatch({ ...batch, end: 101 })
  await saveBatch(batch)
  await saveBatch({ ...batch, start: 99, end: 102 })
  expect(room.told).toEqual([
    '一次最多批量新增 100 个桌台（当前 101 个），请分批操作',
    '成功新增 100 个桌台',
    '以下桌号已存在：B99、B100',
  ])
  expect(room.table(11)).toMatchObject({ number: 'B07', position_x: 240, position_y: 240 })
})
