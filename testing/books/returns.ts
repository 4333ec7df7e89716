/*
 * Checks that returned dishes pay back what they cost, however the return is divided. For recently
 * changed paid orders it plays three returns: everything at once, portion by portion, and the same
 * portions shuffled after a change by the office. Each trial writes real refunds inside a
 * savepoint, measures how far the order's dish money falls, and rolls back, so the trials start
 * from the same state and leave the store as it was. The sums are then compared in fen, by line
 * and in total.
 */
import { expect, vi } from 'vitest'
import type { Id } from '@/common/id'
import { roundQuantity, toFen } from '@/common/money'
import { formatLocalDateTime } from '@/common/time'
import { runStatements } from '@/testing/database'
import { dbQuery } from '@/ui/core/database'
import { readStoredFees, sumFees } from '@/ui/lib/orders/fees'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import type { StoredOrder } from '@/ui/lib/orders/orderList'
import { computeItemsOriginalFen } from '@/ui/lib/pricing/orderAmounts'
import { planDishRefund, refundableLines } from '@/ui/lib/refunds/dishRefund'
import { valueFen } from '@/ui/lib/tables/tableOrders'
import type { Store } from './store'

/** The cashier rounds once, a stored order line by line. */
const ROUNDING = 2

/**
 * A share of one order line. The id is the line's, so two portions may carry the same id.
 */
interface Portion {
  id: Id
  quantity: number
}

/** What an order still holds for its dishes, beside the fees that go with them. */
async function dishMoney({ rows }: Store, orderNo: string): Promise<number> {
  const [order] = rows<StoredOrder>(`SELECT * FROM orders WHERE order_no = '${orderNo}'`)
  const originalFen = computeItemsOriginalFen(await readOrderLines(dbQuery, orderNo))
  // Once no dish is left, whatever the order still charges counts as withheld. An order of 105
  // with 5 in fees holds 100 for its dishes; if 5 stayed after the last return, only 95 would
  // count as paid back.
  if (!originalFen) return toFen(order.final_amount)
  const feesFen = toFen(sumFees(await readStoredFees(dbQuery, orderNo)))
  // Fees larger than the final amount leave 0 for the dishes, not a negative sum.
  return Math.max(0, toFen(order.final_amount) - toFen(order.service_fee) - feesFen)
}

/** What the office may do between a sale and a return, which must not feel it. */
const officeChanges = [
  'UPDATE time_discounts SET status = 0',
  'UPDATE time_discounts SET discount_rate = 0.3; UPDATE second_half_price SET discount_rate = 0.9',
  `INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids)
   VALUES ('新品', 0.4, 'dish', '[1, 4]')`,
  `UPDATE time_discounts SET scope_type = 'dish', scope_ids = '[4]'; DELETE FROM second_half_price`,
  'UPDATE members SET level_id = 5 - level_id',
]

/** What 抹零 and the rate say that they took off must not exceed what was taken off. */
async function expectExplained(store: Store, orderNo: string) {
  const [order] = store.rows<StoredOrder>(`SELECT * FROM orders WHERE order_no = '${orderNo}'`)
  // All that was taken off the dishes, in fen. With 2000 taken off, a discount of 1500 and 400
  // wiped, 100 remain for promotions; a remainder of -2 still passes as rounding, -3 fails.
  const dishes = toFen(order.original_amount) - (await dishMoney(store, orderNo))
  expect(
    dishes - toFen(order.discount_amount) - toFen(order.wipe_zero_amount),
    `the promotions of order ${orderNo} after a return`,
  ).toBeGreaterThanOrEqual(-ROUNDING)
}

/** What each portion would pay back for itself, were they returned in these turns. */
async function tryReturns(
  store: Store,
  { order_no }: StoredOrder,
  turns: Portion[][],
  officeChange = '',
) {
  const { db, rows } = store
  // Each turn moves the test's clock on by a second; this is what `finally` puts back, so that
  // later steps do not see the trial's time.
  const now = Date.now()
  const paidBack: number[] = []
  // The cleared deposits and the office's change lie inside the savepoint, so the rollback undoes
  // them together with the returns.
  db.exec(`SAVEPOINT trial; UPDATE table_reservations SET deposit_paid = 0; ${officeChange}`)
  try {
    for (const turn of turns) {
      vi.setSystemTime(Date.now() + 1000)
      // Order and lines are read anew in each turn, because the turn before has changed their
      // amounts and quantities.
      const [order] = rows<StoredOrder>(`SELECT * FROM orders WHERE order_no = '${order_no}'`)
      const lines = await readOrderLines(dbQuery, order_no)
      const parts = turn.map(({ id, quantity }) => ({
        line: lines.find((line) => line.id === id)!,
        quantity,
      }))
      const before = await dishMoney(store, order_no)
      const created_at = formatLocalDateTime(new Date())
      const by = { operator_id: 1, operator_name: '老王', created_at }
      // The plan is only a list of statements. Running them here is what lets the next turn build
      // on this one.
      runStatements(db, (await planDishRefund(dbQuery, { order, lines, parts }, by)).statements)
      paidBack.push(before - (await dishMoney(store, order_no)))
      await expectExplained(store, order_no)
    }
    // Holds only if the turns together return every dish of the order, so callers must pass
    // complete portions.
    const [{ final_amount }] = rows(`SELECT * FROM orders WHERE order_no = '${order_no}'`)
    expect(final_amount, `what order ${order_no} keeps without a dish`).toBe(0)
  } finally {
    // ROLLBACK TO undoes the changes but keeps the savepoint open; RELEASE then removes it. Both
    // run after a failed expectation too.
    db.exec('ROLLBACK TO trial; RELEASE trial')
    vi.setSystemTime(now)
  }
  return paidBack
}

const sum = (amounts: number[]) => amounts.reduce((total, amount) => total + amount, 0)

/** Of the paid orders that the last step changed. */
export async function dishesPayBackWhatTheyCost(store: Store) {
  const { dice, rows } = store
  // In SQL, NOT IN also drops orders whose pay_method is NULL.
  const changed = rows<StoredOrder>(
    `SELECT * FROM orders WHERE status = 'completed' AND pay_method NOT IN ('wechat', 'alipay')
       AND updated_at > '${formatLocalDateTime(new Date(Date.now() - 3000))}'`,
  )
  for (const order of changed) {
    const lines = refundableLines(await readOrderLines(dbQuery, order.order_no))
    if (!lines.length) continue
    const portions = lines.flatMap(({ id, quantity, is_weight }): Portion[] => {
      // Three pieces become 1 and 2, and a weight of 1.5 becomes 0.5 and 1. A single piece, or a
      // weight whose third rounds to 0, stays whole.
      const first = is_weight ? roundQuantity(quantity / 3) : 1
      const rest = roundQuantity(quantity - first)
      return rest > 0 && first > 0
        ? [
            { id, quantity: first },
            { id, quantity: rest },
          ]
        : [{ id, quantity }]
    })
    // Places are drawn before sorting, so comparisons stay consistent and the seed repeats the
    // order.
    const shuffled = portions
      .map((portion) => ({ portion, place: dice.between(0, 1000) }))
      .sort((a, b) => a.place - b.place)
      .map(({ portion }) => portion)

    const [whole] = await tryReturns(store, order, [lines])
    const lists = [portions, shuffled]
    // The trials must run one after the other, as they share the database and the savepoint's
    // name. Their payments are then grouped by line, in the order of return.
    const [first, second] = [
      await tryReturns(
        store,
        order,
        portions.map((portion) => [portion]),
      ),
      await tryReturns(
        store,
        order,
        shuffled.map((portion) => [portion]),
        dice.pick(officeChanges),
      ),
    ].map((paidBack, list) =>
      lines.map(({ id }) => paidBack.filter((_, place) => lists[list][place].id === id)),
    )

    const what = `of order ${order.order_no} at ${order.final_amount}`
    expect(second.map(sum), `the lines ${what}, returned later and in another order`).toEqual(
      first.map(sum),
    )
    expect(whole, `the dishes ${what}, returned at once`).toBe(sum(first.map(sum)))
    lines.forEach((line, index) => {
      const cost = sum(first[index])
      expect(cost, `${line.dish_name} ${what}`).toBeLessThanOrEqual(
        valueFen([{ line, quantity: line.quantity }]) + 1,
      )
      // The first portion of a line belongs to the first payment in `first[index]`. If 3 pieces
      // cost 1000 fen, one is worth 333.33: 333 and 334 pass, 332 and 335 do not.
      const [portion] = portions.filter(({ id }) => id === line.id)
      const fair = (cost * portion.quantity) / line.quantity
      expect(
        Math.abs(first[index][0] - fair),
        `${portion.quantity} of ${line.quantity} ${line.dish_name} ${what}`,
      ).toBeLessThanOrEqual(1)
    })
  }
}
