import { expect, test } from 'vitest'
import { openPageBridge } from '@/testing/pageBridge'
import { salesOf } from '@/testing/sales'
import { buildPrintOrderData, generateReceiptHtml } from './orderData'
import { getDefaultTemplate } from './printSetup'
import { readReceipt } from './receipts'

test("a receipt has all fees, the room's too, or fails; it names who took the money", async () => {
  const db = openPageBridge()
  db.exec(`INSERT INTO employees (id, username, password, name, role) VALUES (77, 'li', '', '小李', '收银员');
    INSERT INTO orders (id, order_no, status, original_amount, service_fee, final_amount, operator_id)
      VALUES (1, 'D1', 'completed', 100, 30, 134, 77);
    INSERT INTO order_additional_fees (order_id, order_no, fee_name, fee_type, amount) VALUES (1, 'D1', '茶位费', 'fixed', 4)`)
  const order = db.prepare('SELECT * FROM orders').get<{ order_no: string }>()!
  expect(await buildPrintOrderData(order, [])).toMatchObject({
    cashier: '小李',
    additionalFees: [
      { fee_name: '茶位费', amount: 4 },
      { fee_name: '服务费', amount: 30 },
    ],
  })
  const page = await generateReceiptHtml(order, [], await getDefaultTemplate('receipt'))
  expect(page).toMatch(/茶位费：.*\+¥4\.00.*服务费：.*\+¥30\.00.*合计：.*¥134\.00/s)

  db.exec('DROP TABLE order_additional_fees')
  await expect(buildPrintOrderData(order, [])).rejects.toThrow('order_additional_fees')
})

test.each([
  [1, null],
  [0.85, '整单8.5折'],
])('the receipt of an order stored with the rate %d says %s', async (rate, discount) => {
  const sales = salesOf(openPageBridge())
  sales.order('D1', '2026-03-01 12:00:00', 100, { discount_rate: rate })
  sales.line('D1', 1, 100)
  const { order, lines } = await readReceipt('D1')
  const page = await generateReceiptHtml(order, lines, await getDefaultTemplate('receipt'))
  expect(page.match(/整单.*?折/)?.[0] ?? null).toBe(discount)
})
