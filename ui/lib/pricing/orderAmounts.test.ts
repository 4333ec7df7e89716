/*
 * Checks the arithmetic of an order's amounts, in fen, in memory and in SQL. The sums exist twice,
 * in `computeItemsOriginalFen` and `queryOrderAmountsFen` and again in the statement of
 * `buildOrderAmountUpdate`, so one table of lines with half fens feeds both and the stored rows
 * must come out equal. The other tests cover the promotion reduction read back from stored
 * amounts, and the fees. Each test starts on a fresh database that holds two orders without lines.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf, runStatements } from '@/testing/database'
import {
  buildOrderAmountUpdate,
  computeItemsOriginalFen,
  computeMarketingFen,
  computeOrderFeesFen,
  orderDiscountFen,
  queryOrderAmountsFen,
  type AmountLine,
} from './orderAmounts'

const now = '2026-03-01 12:30:05'

let db: Connection
/**
 * Looks `db` up at each call, since the hook below replaces it before every test.
 */
const query = <Row>(...args: Parameters<ReturnType<typeof queryRowsOf>>) =>
  queryRowsOf(db)<Row>(...args)

/**
 * The order must be stored before its lines, as `order_id` is looked up by number. A gift flag may
 * be a boolean and is bound as 0 or 1.
 */
const storeLine = (line: AmountLine, orderNo = 'R1') =>
  db
    .prepare(
      `INSERT INTO order_items (order_id, order_no, price, quantity, subtotal, discount_rate,
         is_gift, is_returned, status, combo_id, combo_allow_marketing)
       VALUES ((SELECT id FROM orders WHERE order_no = ?), ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      orderNo,
      orderNo,
      line.price,
      line.quantity,
      line.subtotal ?? null,
      line.discount_rate ?? null,
      Number(line.is_gift ?? 0),
      line.is_returned ?? null,
      line.status ?? null,
      line.combo_id ?? null,
      line.combo_allow_marketing ?? null,
    )

beforeEach(() => {
  db = migratedDatabase()
  db.exec(`INSERT INTO orders (order_no, status) VALUES ('R1', 'confirmed'), ('R2', 'pending')`)
})

/**
 * Each line with the fen it counts for, so 2.35 × 0.5 = 117.5 becomes 118. Gifts, returned lines
 * and those of status 2 count nothing.
 */
const lines: [AmountLine, number][] = [
  [{ price: 19.99, quantity: 1, subtotal: 19.99, discount_rate: 8.8 }, 1759],
  // Half fens: 2.35 × 0.5 and 0.25 at 9.8 tenths.
  [{ price: 2.35, quantity: 0.5 }, 118],
  [{ price: 0.25, quantity: 1, subtotal: 0.25, discount_rate: 9.8 }, 25],
  [{ price: 1.15, quantity: 1, subtotal: 1.15, discount_rate: 9 }, 104],
  [{ price: 8.7, quantity: 3, subtotal: 26.1, combo_id: 1, combo_allow_marketing: 0 }, 2610],
  [{ price: 4.35, quantity: 1, subtotal: 4.35, combo_id: 1, combo_allow_marketing: 1 }, 435],
  [{ price: 50, quantity: 1, subtotal: 50, is_gift: 1 }, 0],
  [{ price: 50, quantity: 1, subtotal: 50, is_returned: 1 }, 0],
  [{ price: 50, quantity: 1, subtotal: 50, status: 2 }, 0],
]

describe('the sums of an order', () => {
  it.each(lines)('counts %j', (line, fen) => {
    expect(computeItemsOriginalFen([line])).toBe(fen)
  })

  it('agree between memory and the transaction that rewrites the order', async () => {
    for (const [line] of lines) storeLine(line)
    const sums = await queryOrderAmountsFen(query, 'R1')
    // The combo line of 26.10 that allows no marketing counts in the original but not in the
    // eligible part: 5051 − 2610 = 2441.
    expect(sums).toEqual({ originalFen: 5051, eligibleFen: 2441, hasCombo: true })

    const amounts = { orderNo: 'R1', now, discountRate: 0.88, marketingFen: 300, feesFen: 200 }
    const stored = () =>
      db
        .prepare(
          `SELECT original_amount, discount_amount, final_amount, updated_at
                  FROM orders WHERE order_no = 'R1'`,
        )
        .get()
    runStatements(db, [buildOrderAmountUpdate({ ...amounts, originalFromDb: true })])
    const fromDatabase = stored()
    // The discount is 2441 × 0.12 = 292.92, so 293 fen; 5051 − 293 − 300 + 200 gives 4658.
    expect(fromDatabase).toEqual({
      original_amount: 50.51,
      discount_amount: 2.93,
      final_amount: 46.58,
      updated_at: now,
    })
    runStatements(db, [
      buildOrderAmountUpdate({
        ...amounts,
        newOriginalFen: sums.originalFen,
        eligibleFen: sums.eligibleFen,
      }),
    ])
    expect(stored()).toEqual(fromDatabase)
  })

  it('never goes below the fees, and refuses an order that was closed', () => {
    // The promotion is cut to the 10.00 of the dishes before the fees are added, which leaves
    // 2.00.
    const update = { orderNo: 'R1', now, newOriginalFen: 1000, marketingFen: 5000, feesFen: 200 }
    runStatements(db, [buildOrderAmountUpdate(update)])
    expect(db.prepare(`SELECT final_amount FROM orders WHERE order_no = 'R1'`).get()).toEqual({
      final_amount: 2,
    })

    vi.spyOn(console, 'error').mockImplementation(() => {})
    // The update then matches no row, and `minChanges` turns that into the error.
    db.exec(`UPDATE orders SET status = 'completed'`)
    expect(() => runStatements(db, [buildOrderAmountUpdate(update)])).toThrow(
      '订单状态已变化（可能已结账），操作失败',
    )
  })

  it('are not taken from half of the lines when a read fails', async () => {
    // The failure comes as a result, not as an exception. The extra line must not be summed alone,
    // or the order would be rewritten far too low.
    const failing = async () => ({ success: false, error: '数据库连接已关闭' })
    await expect(queryOrderAmountsFen(failing, 'R1', [lines[0][0]])).rejects.toThrow('连接已关闭')
  })
})

it('rounds half a fen of an order discount up, where doubles would lose it', () => {
  expect(orderDiscountFen(10_001, 0.88)).toBe(1200)
  // 1235 × 0.1 is 123.5 fen, but 1 − 0.9 in doubles falls just short of 0.1 and would give 123.
  // Whole thousandths avoid that.
  expect(orderDiscountFen(1235, 0.9)).toBe(124)
  expect(orderDiscountFen(1235, null)).toBe(0)
})

describe('the promotion reduction', () => {
  const order = {
    order_no: 'R1',
    original_amount: 100,
    discount_amount: 12,
    discount_rate: 0.88,
    final_amount: 88,
  }

  it('is what the stored amounts leave open; a plain discount from outside is one', () => {
    expect(computeMarketingFen(order)).toBe(0)
    // 100 − 12 + 5 + 2 should be due; 80 was, so 15.00 is the promotion. Where more was paid than
    // that, as with 95 below, it is 0.
    expect(computeMarketingFen({ ...order, final_amount: 80, service_fee: 5 }, 200)).toBe(1500)
    // At a rate of 1 the stored 12.00 is not set against the rate and counts as a promotion.
    expect(computeMarketingFen({ ...order, discount_rate: 1 })).toBe(1200)
    expect(computeMarketingFen({ ...order, final_amount: 95 })).toBe(0)
    // The 8.00 of fees that this order lacks is no promotion, since the reduction is capped by its
    // dishes, here 0.
    expect(computeMarketingFen({ order_no: 'R2', original_amount: 0 }, 800)).toBe(0)
  })
})

it('takes the fees for eating in or taking away by the order itself', async () => {
  db.exec(`INSERT INTO additional_fee_configs (name, fee_type, amount, apply_to) VALUES
    ('茶位', 'per_guest', 2, 'dine_in'), ('打包', 'fixed', 1, 'takeout')`)
  const fees = (order: object) => computeOrderFeesFen(query, { order_no: 'X', ...order })
  expect(await fees({ guest_count: 3 })).toBe(600)
  // A missing `table_id` means eating in, only null means takeaway. Without a guest count one
  // guest pays.
  expect(await fees({ table_id: 4 })).toBe(200)
  expect(await fees({ table_id: null })).toBe(100)
})
