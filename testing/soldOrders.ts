/*
 * Builds a database with dishes, members, a coupon and a paid reservation, and sells one order in
 * it through the statements of the real checkout. `sell` comes first; `order` and `choose` then
 * read that order back, and `choose` turns dish names and quantities into the refund that a test
 * wants to try. `readBooks` takes a picture of the tables, which a test can compare before and
 * after. `withMember` and `withDeposit` give values to pass to `sell`.
 */
import { roundTo } from '@/common/money'
import type { Connection } from '@/host/db/connection'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { buildCheckoutStatements } from '@/ui/lib/checkout/checkoutSql'
import type { Sale } from '@/ui/lib/checkout/sale'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { readOrderLines } from '@/ui/lib/orders/openOrder'
import { readOrderRow } from '@/ui/lib/orders/orderList'
import type { DishRefund } from '@/ui/lib/refunds/dishRefund'
import { migratedDatabase, queryRowsOf, runStatements } from './database'

/** Head office gives ids above 2^53. */
export const memberId = '9007199254740993'
/**
 * Kept as a string, since a number would round it to 9007199254740996.
 */
const fishId = '9007199254740995'

export const noodles = (values: Partial<CartLine> = {}) =>
  dishLine({ id: 501, name: '牛肉面', price: 20 }, { quantity: 3, ...values })
export const fish = (values: Partial<CartLine> = {}) =>
  dishLine({ id: fishId, name: '清蒸鱼', price: 32, is_weight: 1 }, { quantity: 1.25, ...values })

export const by = { operator_id: 1, operator_name: '小王', created_at: '2026-03-01 13:00:00' }

/**
 * A table left out here would escape a comparison of two readings.
 */
const books = `orders order_items order_item_refunds order_additional_fees payment_transactions
  table_reservations members member_transactions member_coupons dishes stock_adjustments`.split(
  /\s+/,
)

/** A small store in which the real checkout sells order N1, for tests that take it back. */
export function openRefundStore(db: Connection = migratedDatabase()) {
  db.exec(`
    INSERT INTO dishes (id, name, price, cost_price, stock, stock_enabled) VALUES
      (501, '牛肉面', 20, 7.5, 10, 1), (${fishId}, '清蒸鱼', 32, NULL, 2.2, 1);
    INSERT INTO members (id, phone, balance, balance_principal, balance_gift, points, total_consume)
    VALUES (${memberId}, '13800000000', 200, 170, 30, 500, 999.9), (8, '1', 0, 0, 0, 0, 0);
    INSERT INTO coupons (id, name, type, discount_value) VALUES (61, '十元券', 'cash', 10);
    INSERT INTO member_coupons (id, member_id, coupon_id) VALUES (91, ${memberId}, 61);
    INSERT INTO tables (id, number) VALUES (3, '3');
    INSERT INTO table_reservations (id, table_id, phone, reservation_time, deposit, deposit_paid)
    VALUES (5, 3, '1', '2026-03-01', 50, 1)`)
  const query = queryRowsOf(db)
  const rows = (sql: string) => db.prepare(sql).all()
  // Reads afresh at each call, and counts on N1 having been sold.
  const order = async () => (await readOrderRow(query, 'N1'))!

  return {
    db,
    query,
    rows,
    order,
    row: (sql: string) => rows(sql)[0],
    readBooks: () => Object.fromEntries(books.map((name) => [name, rows(`SELECT * FROM ${name}`)])),

    /** Three noodles for 60.00 and a weighed fish for 40.00, in cash, unless told otherwise. */
    sell({ cartItems = [noodles(), fish()], finalAmount = 100, ...values }: Partial<Sale> = {}) {
      // A deposit lowers what is still to pay, not the price: 100 with 30 applied leaves 70 due
      // and received.
      const amountDue = roundTo(finalAmount - (values.deposit?.applied ?? 0))
      // The values of the test come last and win. A new `finalAmount` alone leaves
      // `originalAmount` at 100 and `discountAmount` at 0, so a discounted sale has to give those
      // too.
      const sale: Sale = {
        ...{ orderNo: 'N1', isResume: false, now: '2026-03-01 12:00:00', finalRemarkText: '' },
        ...{ operatorId: 1, operatorName: '小王', tableId: 3, member: null, customerNo: null },
        ...{ originalAmount: 100, discountRate: 10, discountAmount: 0, wipeZero: 0, finalAmount },
        ...{ paymentMethod: 'cash', amountDue, finalReceived: amountDue, finalChange: 0 },
        ...{ cartItems, lineReductions: [], additionalFees: [], activityAttribution: [] },
        ...{ stockDeductions: cartItems, stockForbid: true },
        ...values,
      }
      runStatements(db, buildCheckoutStatements(sale))
      // Ties the sale to reservation 5, the one that `withDeposit` names. Having no WHERE, this
      // reaches each order in the store.
      if (values.deposit) db.exec('UPDATE orders SET reservation_id = 5')
    },

    /** The order as it is now, with these quantities of its dishes chosen. */
    async choose(quantities: Record<string, number>): Promise<DishRefund> {
      const lines = await readOrderLines(query, 'N1')
      // Takes the first line of that name that has not been returned, so there must be one; of two
      // such lines with the same name, the later cannot be chosen.
      const parts = Object.entries(quantities).map(([name, quantity]) => ({
        line: lines.find((line) => line.dish_name === name && !line.is_returned)!,
        quantity,
      }))
      return { order: await order(), lines, parts }
    },
  }
}

export const withMember = (earnedPoints = 0) => ({
  member: { id: memberId, earnedPoints, newLevel: null },
})

export const withDeposit = (applied: number, payMethod: string | null = 'cash') => ({
  deposit: { reservationId: 5, applied, excess: 0, payMethod },
})
