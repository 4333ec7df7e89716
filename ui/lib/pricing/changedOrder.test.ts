/*
 * Prices orders whose dishes change, on a fresh database for each test, and pins the parts of the
 * result: what the order keeps, what leaves with its dishes and what the cashier would give now. A
 * test inserts its rules first, then `change` hands over the stored amounts as a plain object with
 * the dishes before and after. Those amounts must fit the dishes and rules by hand, because the
 * reduction that the order was told is worked out from them.
 */
import { beforeEach, describe, expect, it, test } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { reduceChangedOrder } from './changedOrder'
import type { AmountOrder } from './orderAmounts'

let db: Connection
beforeEach(() => void (db = migratedDatabase()))

/** Each dish costs ten times its id. */
const dishes = (...ids: number[]) => ids.map((id) => ({ dish_id: id, price: id * 10, quantity: 1 }))
const change = (order: Partial<AmountOrder>, before: number[], after: number[]) =>
  reduceChangedOrder(
    queryRowsOf(db),
    { order_no: 'R1', ...order },
    dishes(...before),
    dishes(...after),
  )

const fullReduction = (condition: number, reduction: number, stackable: number) =>
  db.exec(`INSERT INTO full_reduce_activities (name, condition_amount, reduce_amount, stackable)
           VALUES ('满减', ${condition}, ${reduction}, ${stackable})`)
const happyHour = (dishId: number, coefficient: number) =>
  db.exec(`INSERT INTO time_discounts (name, discount_rate, scope_type, scope_ids)
           VALUES ('特价', ${coefficient}, 'dish', '[${dishId}]')`)

describe('an order at 8.8 that grows', () => {
  const order = {
    ...{ original_amount: 100, discount_amount: 12, discount_rate: 0.88, final_amount: 88 },
  }

  // The grown order costs 200.00, of which the rate takes 24.00. A full reduction that stacks adds
  // its whole 30.00; one that does not takes the place of the rate and adds 30.00 − 24.00 = 6.00.
  it.each([
    { stackable: 1, marketing: 3000, why: 'adds a full reduction that stacks' },
    { stackable: 0, marketing: 600, why: 'counts one that does not only beyond the discount' },
  ])('$why', async ({ stackable, marketing }) => {
    fullReduction(200, 30, stackable)
    expect(await change(order, [10], [10, 6, 4])).toMatchObject({ cashierFen: marketing })
    expect(await change(order, [10], [10])).toMatchObject({ keptFen: 0, cashierFen: 0 })
  })

  it('gets no rate on top of the full reduction that replaced it', async () => {
    fullReduction(100, 15, 0)
    // 15.00 in all, of which the rate is 14.40
    expect(await change({ ...order, final_amount: 85 }, [10], [10, 2])).toMatchObject({
      keptFen: 60,
    })
  })

  it('gets no rate beside a higher full reduction that does not stack', async () => {
    fullReduction(100, 10, 1)
    fullReduction(200, 25, 0)
    // It had 22.00: 12.00 by the rate and 10.00 stacked. At 200.00 the rate alone takes 24.00, so
    // nothing is left to keep, and the 25.00 gives 1.00 beyond it.
    expect(await change({ ...order, final_amount: 78 }, [10], [10, 10])).toMatchObject({
      keptFen: 0,
      cashierFen: 100,
    })
  })
})

describe('an order that loses dishes', () => {
  test('loses their own reduction, and its share of the others, one dish after the other', async () => {
    fullReduction(100, 12, 1)
    happyHour(5, 0.8)
    const placed = { original_amount: 120, final_amount: 98 }
    // Dish 3 takes 12.00 × 30/120 = 3.00 of the full reduction with it.
    expect(await change(placed, [5, 4, 3], [5, 4])).toMatchObject({
      keptFen: 1900,
      leavingFen: 300,
    })
    // At 90.00 the rules explain only the happy hour's 10.00 of the 19.00. The other 9.00 is
    // shared by price, 5.00 to 4.00; `leavingFen` leaves out what dish 5 got for itself.
    const left = { original_amount: 90, final_amount: 71 }
    expect(await change(left, [5, 4], [4])).toMatchObject({ keptFen: 400, leavingFen: 500 })
    expect(await change(left, [5, 4], [5])).toMatchObject({ keptFen: 1500, leavingFen: 400 })
  })

  test('hands on no share of a full reduction that it keeps whole', async () => {
    fullReduction(100, 12, 0)
    const placed = { original_amount: 150, final_amount: 138 }
    expect(await change(placed, [10, 5], [10])).toMatchObject({ leavingFen: 0, cashierFen: 1200 })
    // At 50.00 the threshold is missed, so 12.00 × 100/150 leaves.
    expect(await change(placed, [10, 5], [5])).toMatchObject({ leavingFen: 800, cashierFen: 0 })
  })

  test('gets no rate that had been ruled out, though a lower full reduction stacks', async () => {
    fullReduction(100, 22, 0)
    fullReduction(80, 5, 1)
    const placed = {
      ...{ original_amount: 100, discount_amount: 10, discount_rate: 0.9, final_amount: 78 },
    }
    // 17.60 in all, of which the rate is 8.00
    expect(await change(placed, [8, 2], [8])).toMatchObject({ keptFen: 960 })
  })

  test('keeps its share of what no promotion explains any more', async () => {
    const placed = { original_amount: 90, final_amount: 80 }
    // 10.00 × 40/90 stays.
    expect(await change(placed, [5, 4], [4])).toMatchObject({ keptFen: 444, leavingFen: 556 })
    happyHour(5, 0.5)
    // The happy hour would give 25.00, more than the 10.00 told, so it explains nothing.
    expect(await change(placed, [5, 4], [4])).toMatchObject({ keptFen: 444, leavingFen: 556 })
    const fromOutside = { ...placed, final_amount: 60, remark: '[在线-外卖]' }
    // With this remark the whole 30.00 is shared by price, 30.00 × 40/90 = 13.33, though the happy
    // hour could account for 25.00.
    expect(await change(fromOutside, [5, 4], [4])).toMatchObject({ keptFen: 1333 })
  })
})
