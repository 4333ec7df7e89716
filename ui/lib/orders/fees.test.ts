/*
 * Checks how fees are computed from the configurations and from what an order has stored, against
 * a real database schema. The helpers configure a fee, store an order with its fees through the
 * same upsert that is under test, and compute that order's fees again for a given subtotal. Each
 * test sets up its own database, so the order of configuring, storing and changing within a test
 * decides which rates are frozen and which are not.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import type { QueryRows } from '@/common/sql'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import {
  buildFeeUpsertSqls,
  computeAdditionalFees,
  computeOrderAdditionalFees,
  sumFees,
  type FeeRecord,
} from './fees'

let db: ReturnType<typeof migratedDatabase>
let query: QueryRows

beforeEach(() => {
  db = migratedDatabase()
  query = queryRowsOf(db)
})

const configure = (name: string, type: string, amount: number, applyTo = 'all') =>
  db
    .prepare(
      `INSERT INTO additional_fee_configs (name, fee_type, amount, enabled, apply_to, sort)
       VALUES (?, ?, ?, 1, ?, 1)`,
    )
    .run(name, type, amount, applyTo)

const storeOrder = (orderNo: string, status: string, fees: FeeRecord[] = []) => {
  db.prepare(
    `INSERT INTO orders (order_no, status, original_amount, final_amount) VALUES (?, ?, 100, 100)`,
  ).run(orderNo, status)
  // The order's row must exist before its fees are written, since this subquery finds the id by
  // the order number.
  const order = { orderIdSql: '(SELECT id FROM orders WHERE order_no = ?)', orderNo }
  // An empty list builds no statements, which leaves the order without any frozen rate.
  runStatements(db, buildFeeUpsertSqls({ ...order, orderIdParams: [orderNo], feeList: fees }))
}

const feesOf = async (orderNo: string, subtotal = 100) =>
  (await computeOrderAdditionalFees(query, { orderNo, subtotal })).map((fee) => fee.amount)

test('each kind of fee has its base, and applies where it is configured to', async () => {
  expect(await computeAdditionalFees(query, { subtotal: 88.88 })).toEqual([])
  configure('服务费', 'percentage', 10)
  configure('茶位费', 'per_guest', 2, 'dine_in')
  configure('打包费', 'fixed', 1.5, 'takeout')
  // 10% of 88.88 is 8.888, rounded to 8.89; three guests at 2 make 6. Without an order type the
  // basis counts as dine-in, so the takeout fee stays away.
  const dineIn = await computeAdditionalFees(query, { subtotal: 88.88, peopleCount: 3 })
  expect(dineIn).toMatchObject([
    { fee_name: '服务费', amount: 8.89, base_amount: 88.88, config_amount: 10 },
    { fee_name: '茶位费', amount: 6, base_amount: 3, config_amount: 2 },
  ])
  // 10% of 10 is 1, and the fixed 1.5 makes 2.5; the fee per guest is for dine-in only.
  const takeout = await computeAdditionalFees(query, { subtotal: 10, orderType: 'takeout' })
  expect(sumFees(takeout)).toBe(2.5)
})

describe('a stored order', () => {
  test('keeps the rates with which it was placed', async () => {
    configure('服务费', 'percentage', 10)
    storeOrder('A1', 'confirmed', await computeAdditionalFees(query, { subtotal: 100 }))
    db.exec('UPDATE additional_fee_configs SET amount = 20')
    // The frozen 10% of 50 gives 5, where the changed configuration would give 10.
    expect(await feesOf('A1', 50)).toEqual([5])
    db.exec('UPDATE additional_fee_configs SET enabled = 0')
    expect(await feesOf('A1', 50)).toEqual([5])
  })

  test('written twice it holds one row for each fee, with the latest amount', async () => {
    configure('服务费', 'percentage', 10)
    storeOrder('A1', 'confirmed', await computeAdditionalFees(query, { subtotal: 100 }))
    const feeList = await computeAdditionalFees(query, { subtotal: 60 })
    const [{ id }] = db.prepare('SELECT id FROM orders').all() as { id: number }[]
    // The id stands in the SQL itself here, so there are no `orderIdParams`. The same order number
    // and configuration meet the conflict clause, which updates the amount and its base.
    runStatements(db, buildFeeUpsertSqls({ orderIdSql: String(id), orderNo: 'A1', feeList }))
    expect(
      db.prepare('SELECT amount, base_amount, config_amount FROM order_additional_fees').all(),
    ).toEqual([{ amount: 6, base_amount: 60, config_amount: 10 }])
  })

  test('without fees takes those configured since, unless it is closed or has a combo', async () => {
    // Stored before the fee is configured, so that no rate is frozen with them.
    for (const status of ['pending', 'completed']) storeOrder(status, status)
    storeOrder('combo', 'confirmed')
    // One line with a `combo_id` is enough to keep the present configurations off an open order.
    db.exec(`INSERT INTO order_items (order_id, order_no, dish_id, dish_name, price, quantity, subtotal, combo_id)
             SELECT id, order_no, 1, '汉堡', 10, 1, 10, 4 FROM orders WHERE order_no = 'combo'`)
    configure('餐具费', 'fixed', 2)
    expect(await feesOf('pending')).toEqual([2])
    expect(await feesOf('completed')).toEqual([])
    expect(await feesOf('combo')).toEqual([])
  })

  test('closed before rates were kept, its percentage follows the subtotal and the rest stands', async () => {
    // Without a configured rate the old amount is scaled by its base: 50 × 10 / 100 = 5. The fixed
    // 3 has no base to follow.
    const old = { fee_config_id: null, config_amount: null }
    storeOrder('A1', 'completed', [
      { ...old, fee_name: '服务费', fee_type: 'percentage', amount: 10, base_amount: 100 },
      { ...old, fee_name: '餐具费', fee_type: 'fixed', amount: 3, base_amount: 0 },
    ])
    expect(await feesOf('A1', 50)).toEqual([5, 3])
  })
})

test.each(['additional_fee_configs', 'order_additional_fees'])(
  'a failed read of %s is not taken for no fees',
  async (table) => {
    // An open order without a combo needs both tables, so the loss of either must reject.
    storeOrder('A1', 'confirmed')
    db.exec(`DROP TABLE ${table}`)
    await expect(feesOf('A1')).rejects.toThrow(table)
  },
)
