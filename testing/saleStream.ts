import { init, transaction } from '@/host/db'

/** Sells without end, and names each sale on its output once it is in the books. */
init()
for (let i = 0; ; i++) {
  const orderNo = `K${process.pid}-${i}`
  transaction([
    {
      sql: "INSERT INTO orders (order_no, status, final_amount) VALUES (?, 'completed', 20)",
      params: [orderNo],
    },
    ...[1, 2, 3].map(() => ({
      sql: `INSERT INTO order_items (order_id, order_no, dish_id, price, quantity)
        SELECT id, order_no, 1, 10, 1 FROM orders WHERE order_no = ?`,
      params: [orderNo],
    })),
    { sql: 'UPDATE dishes SET stock = stock - 3 WHERE id = 1', minChanges: 1 },
    {
      sql: `INSERT INTO payment_transactions (transaction_no, order_no, pay_method, amount)
        VALUES (?, ?, 'cash', 20)`,
      params: [`PAY${orderNo}`, orderNo],
    },
  ])
  process.stdout.write(`sold ${orderNo}\n`)
}
