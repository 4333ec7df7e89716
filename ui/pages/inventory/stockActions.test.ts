import { beforeEach, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { runStatements } from '@/testing/database'
import { told } from '@/testing/messages'
import { loseAnswer, openPageBridge } from '@/testing/pageBridge'
import { dbQuery } from '@/ui/core/database'
import { signature } from '@/ui/core/staff/signature'
import { useUserStore } from '@/ui/core/staff/user'
import { loadInventoryList } from '@/ui/lib/menu/inventory'
import { createCheck } from '@/ui/lib/menu/stockChecks'
import { submitBatchStockAdjustment, submitStockAdjustment } from './stockActions'
import { useStockCheck } from './useStockCheck'

vi.mock('element-plus', () => import('@/testing/messages'))

let db: Connection
const rows = (sql: string) => db.prepare(sql).all()
const stocks = () => rows('SELECT stock FROM dishes ORDER BY id').map(({ stock }) => stock)
const signIn = (role: string) =>
  useUserStore().setUser({ id: 1, username: 'a', name: '张', role, permissions: [] })

beforeEach(() => {
  db = openPageBridge()
  signIn('老板')
  db.exec(`INSERT INTO dishes (id, name, price, stock_enabled, stock)
           VALUES (1, '面', 1, 1, NULL), (2, '饭', 1, 1, 10), (9007199254740993, '鱼', 1, 1, 20)`)
})

/** A count that begins after five of the rice were sold behind the page's back. */
async function openCount() {
  const listed = await loadInventoryList(dbQuery)
  db.exec('UPDATE dishes SET stock = 5 WHERE id = 2')
  runStatements(db, createCheck('PD1', listed, '', signature()))
  const check = useStockCheck()
  await check.open('PD1')
  const count = (...amounts: (number | null)[]) =>
    Promise.all(
      amounts.map((typed, place) =>
        check.saveCheckItemCount(Object.assign(check.lines.value[place], { typed })),
      ),
    )
  return { ...check, count }
}

test('a count sets the dishes that differ, and leaves the others to their sales', async () => {
  const { count, lines, completeStockCheck } = await openCount()
  await count(2, 5)
  expect(await completeStockCheck()).toBe(false)

  db.exec('UPDATE dishes SET stock = stock - 1')
  lines.value[1].remark = '后厨'
  void count(2, 5, 17)
  expect(await completeStockCheck()).toBe(true)
  expect(stocks()).toEqual([2, 4, 17])
  expect(rows('SELECT before_stock, adjust_amount, reason FROM stock_adjustments')).toEqual([
    { before_stock: 0, adjust_amount: 2, reason: '盘点调整 (PD1)' },
    { before_stock: 19, adjust_amount: -2, reason: '盘点调整 (PD1)' },
  ])
  expect(rows('SELECT * FROM stock_checks')).toMatchObject([
    { status: 'completed', checked_items: 3, diff_items: 2, diff_amount: 5 },
  ])
  expect(rows('SELECT remark FROM stock_check_items WHERE dish_id = 2')).toEqual([
    { remark: '后厨' },
  ])
})

test('dishes that are sold or set between their count and its completion stay so', async () => {
  const { count, completeStockCheck } = await openCount()
  await count(2, 4, 19)
  const fish = `9007199254740993, '鱼', 'sale', 20`
  db.exec('UPDATE dishes SET stock = 4 WHERE id = 2')
  db.exec(`INSERT INTO stock_adjustments
      (dish_id, dish_name, adjust_type, before_stock, adjust_amount, after_stock, created_at)
    VALUES (${fish}, -4, 16, '2000-01-01'), (${fish}, -5, 15, '9999-01-01'),
      (2, '饭', 'set', 5, -1, 4, '9999-01-01')`)
  expect(await completeStockCheck()).toBe(true)
  expect(stocks()).toEqual([2, 4, 14])
})

test('a remark is kept when its field is left, while the count is open', async () => {
  const { lines, saveCheckItemRemark } = await openCount()
  const remarks = () => rows('SELECT remark FROM stock_check_items WHERE dish_id = 2')
  await saveCheckItemRemark(Object.assign(lines.value[1], { remark: ' 缺两罐 ' }))
  expect(remarks()).toEqual([{ remark: '缺两罐' }])
  db.exec("UPDATE stock_checks SET status = 'cancelled'")
  await saveCheckItemRemark(Object.assign(lines.value[1], { remark: '' }))
  expect([remarks(), told]).toEqual([
    [{ remark: '缺两罐' }],
    [expect.stringContaining('盘点任务状态已变化')],
  ])
})

test('counts reach lines that a pull has renewed', async () => {
  const { count } = await openCount()
  db.exec('UPDATE stock_check_items SET id = id + 100')
  await count(7)
  expect(rows('SELECT actual_stock FROM stock_check_items WHERE dish_id = 1')).toEqual([
    { actual_stock: 7 },
  ])
})

test('a count that was cancelled elsewhere takes no figure and changes no stock', async () => {
  const { count, lines, completeStockCheck, cancelStockCheck } = await openCount()
  await count(1, 2, 3)
  db.exec("UPDATE stock_checks SET status = 'cancelled'")
  await count(9)
  expect(told.at(-1)).toContain('盘点任务状态已变化')
  expect(lines.value[0]).toMatchObject({ typed: 1, actual_stock: 1 })
  expect(rows('SELECT 1 FROM stock_check_items WHERE actual_stock = 9')).toEqual([])
  expect([await completeStockCheck(), await cancelStockCheck()]).toEqual([false, false])
  expect(stocks()).toEqual([null, 5, 20])
})

test('a batch needs the right, and goes on after a dish that is gone', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce()
  const listed = await loadInventoryList(dbQuery)
  db.exec('DELETE FROM dishes WHERE id = 2')
  for (const role of ['服务员', '老板']) {
    signIn(role)
    await submitBatchStockAdjustment(listed, { kind: 'add', quantity: 1.5, reason: '' })
  }
  expect(stocks()).toEqual([1.5, 21.5])
  expect([told[0], told.at(-1)]).toEqual(['没有库存管理权限', '批量调整完成，成功 2 个，失败 1 个'])
})

const delivery = { kind: 'add', quantity: 10, reason: '' } as const

test('a delivery whose answer was lost is told as made', async () => {
  vi.spyOn(console, 'error').mockReturnValueOnce()
  loseAnswer()
  await submitBatchStockAdjustment(await loadInventoryList(dbQuery), delivery)
  expect([stocks(), told.at(-1)]).toEqual([[10, 20, 30], '批量调整成功，共调整 3 个菜品'])
})

test('a second try after the host was out of reach delivers nothing twice', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  const fish = (await loadInventoryList(dbQuery)).find(({ name }) => name === '鱼')!
  const attempt = {}
  loseAnswer()
  const { query } = window.mensaro.db
  vi.spyOn(window.mensaro.db, 'query')
    .mockImplementationOnce(query)
    .mockRejectedValueOnce(new Error('连接已断开'))
  expect(await submitStockAdjustment(attempt, fish, delivery)).toBe(false)
  expect(await submitStockAdjustment(attempt, fish, delivery)).toBe(true)
  expect([stocks()[2], told.at(-1)]).toEqual([30, expect.stringContaining('没有再提交')])
})
