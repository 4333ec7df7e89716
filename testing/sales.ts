/*
 * Inserts orders, their lines, payments and returned dishes straight into a test's database, all
 * through one `add`. Each helper sets its defaults first and spreads the caller's `row` last, so a
 * test can override any of them. Lines and returned dishes find their order's id by its number,
 * while payments carry the number alone.
 */
import type { Connection } from '@/host/db/connection'
import { insertInto, orderIdOf, type SqlRow } from '@/ui/lib/sql'

/** Writes the rows that reports count, with no more columns than a test cares about. */
export function salesOf(db: Connection) {
  // Refunds draw on this count too, as they are payments; a second `salesOf` on the same database
  // would begin at T1 again.
  let payments = 0

  function add(table: string, row: SqlRow) {
    const { sql, params } = insertInto(table, row)
    db.prepare(sql).run(...params)
  }

  const ofOrder = (no: string) => ({ order_id: orderIdOf(no), order_no: no })

  const payment = (no: string, row: SqlRow) =>
    add('payment_transactions', {
      transaction_no: `T${++payments}`,
      order_no: no,
      pay_method: 'cash',
      amount: 0,
      status: 'success',
      ...row,
    })

  const refund = (no: string, time: string, amount: number, row: SqlRow = {}) =>
    payment(no, { trade_type: 'refund', refund_time: time, refund_amount: amount, ...row })

  const returnedDish = (no: string, time: string, amount: number, row: SqlRow = {}) =>
    add('order_item_refunds', {
      ...ofOrder(no),
      dish_name: '菜',
      quantity: 1,
      refund_amount: amount,
      refund_time: time,
      ...row,
    })

  return {
    add,
    payment,
    refund,
    returnedDish,

    order: (no: string, time: string, amount: number, row: SqlRow = {}) =>
      add('orders', {
        order_no: no,
        order_time: time,
        status: 'completed',
        pay_method: 'cash',
        original_amount: amount,
        final_amount: amount,
        ...row,
      }),

    // Three at 12 give a subtotal of 36; a price or quantity overridden in `row` leaves that
    // subtotal as it was.
    line: (no: string, dishId: number | string, price: number, quantity = 1, row: SqlRow = {}) =>
      add('order_items', {
        ...ofOrder(no),
        dish_id: dishId,
        dish_name: `菜${dishId}`,
        price,
        quantity,
        subtotal: price * quantity,
        ...row,
      }),

    /** A dish of a paid order goes back: the order costs less, and the difference is paid out. */
    dishRefund(no: string, time: string, amount: number) {
      returnedDish(no, time, amount)
      refund(no, time, amount, { extra_data: '{"source":"dish_refund"}' })
      // Giving back 30 of an order for 100 leaves both amounts at 70, so the order must have been
      // added before.
      db.prepare(
        `UPDATE orders SET original_amount = original_amount - ?, final_amount = final_amount - ?
         WHERE order_no = ?`,
      ).run(amount, amount, no)
    },
  }
}
