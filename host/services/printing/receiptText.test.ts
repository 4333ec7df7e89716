import { expect, test } from 'vitest'
import { buildKitchenText, buildNoticeText, buildReceiptText } from './receiptText'

const order = {
  storeName: '小馆',
  orderNo: 'D1',
  tableName: null,
  orderTime: '2026-01-05 12:00:00',
  items: [
    { dish_name: '宫保鸡丁', quantity: 1, subtotal: 12, remark: '少辣' },
    { dish_name: '一二三四五六七八九十一二三四五六七八九十', quantity: 0.355, subtotal: 8.5 },
  ],
  originalAmount: 20.5,
  additionalFees: [{ fee_name: '餐具费', amount: 2 }],
  discountAmount: 1,
  finalAmount: 21.5,
  paymentMethod: '微信支付',
}

test('a receipt on 80 mm paper, as the three services mark it up', () => {
  const dashes = '-'.repeat(32)
  expect(buildReceiptText(order, 'feie', '80mm').split('<BR>')).toEqual([
    '<CB>小馆</CB>',
    dashes,
    '订单号: D1',
    '桌台号: -',
    '时间: 2026-01-05 12:00:00',
    '收银员: 系统',
    dashes,
    '菜品明细:',
    '宫保鸡丁' + ' '.repeat(30) + 'x1 ¥12.00',
    '  备注: 少辣',
    '一二三四五六七八九十一二三四五六七八九十',
    ' '.repeat(35) + 'x0.355 ¥8.50',
    dashes,
    '<RIGHT>原价: ¥20.50</RIGHT>',
    '<RIGHT>餐具费: ¥2.00</RIGHT>',
    '<RIGHT>折扣: -¥1.00</RIGHT>',
    '<B><RIGHT>实付: ¥21.50</RIGHT></B>',
    dashes,
    '支付方式: 微信支付',
    '',
    '<C>谢谢惠顾，欢迎再次光临！</C>',
    '',
    '',
    '<CUT>',
  ])
  expect(buildReceiptText(order, 'xprinter')).toContain('<BR><B><R>实付: ¥21.50</R></B><BR>')
  const enlargedOnly = buildReceiptText(order, 'yilianyun', '80mm')
  expect(enlargedOnly).toContain('\n<FB>实付: ¥21.50</FB>\n')
  expect(enlargedOnly).not.toMatch(/<(BR|C|CB|RIGHT|CUT)>/)
  expect(enlargedOnly.endsWith('\n\n\n')).toBe(true)
})

test('on narrow paper a Chinese character takes two of the 32 columns', () => {
  const items = ['一二三四五六七八九十一', '一二三四五六七八九十一二'].map((dish_name) => ({
    dish_name,
    quantity: 1,
    subtotal: 2,
  }))
  const lines = buildReceiptText({ items }, 'xprinter', '58mm').split('<BR>')
  expect(lines[1]).toBe('-'.repeat(24))
  expect(lines.slice(8, 11)).toEqual([
    '一二三四五六七八九十一 x1 ¥2.00',
    '一二三四五六七八九十一二',
    ' '.repeat(23) + 'x1 ¥2.00',
  ])
})

test('a receipt has the number that is called, and rows for all that was taken off', () => {
  const totals = [
    { label: '原价', text: '¥150.00' },
    { label: '<CUT>', text: '-¥30.00' },
    { label: '应付', text: '¥120.00' },
  ]
  const bill = { ...order, customerNo: 'A0012', customerNoLabel: '取餐号', totals }
  const text = buildReceiptText(bill, 'feie')
  expect(text).toContain('<BR>订单号: D1<BR><B>取餐号: A0012</B><BR>桌台号')
  expect(text).toContain(
    '<RIGHT>原价: ¥150.00</RIGHT><BR><RIGHT>＜CUT>: -¥30.00</RIGHT><BR><B><RIGHT>应付: ¥120.00</RIGHT></B>',
  )
})

test('a kitchen ticket numbers its dishes and marks the added ones', () => {
  const items = [
    { dish_name: '鱼', quantity: 1, subtotal: 0 },
    { dish_name: '面', quantity: 2, subtotal: 0, is_added: 1, remark: '不要葱' },
  ]
  const text = buildKitchenText({ orderNo: 'D1', items, printTime: 'T' }, 'feie', '76mm')
  expect(text).toContain(
    '<CB>1. 鱼 x1</CB><BR><BR><B>【加菜】</B><BR><CB>2. 面 x2</CB><BR>   备注: 不要葱<BR><BR>' +
      '='.repeat(32) +
      '<BR>打印时间: T<BR><BR><BR><CUT>',
  )
  expect(text).toContain('<BR>顾客编号: -<BR>')
  const many = [{ dish_name: '宫保鸡丁饭', quantity: 12, subtotal: 0 }]
  expect(buildKitchenText({ items: many }, 'feie', '58mm')).toContain(
    '<CB>1. 宫保鸡丁饭</CB><BR><CB>             x12</CB><BR>',
  )
  expect(buildKitchenText({ items: [] }, 'feie')).toContain('<BR>暂无新菜品<BR>')
})

test("customers' text cannot command the printer", () => {
  const items = [{ dish_name: '面', quantity: 1, subtotal: 1, remark: '</CB><cut> 3<5 <PLUGIN>' }]
  expect(buildKitchenText({ items }, 'feie')).toContain('备注: ＜/CB>＜cut> 3<5 ＜PLUGIN><BR>')
  expect(buildNoticeText({ lines: ['<\x1bCUT>\r\n\x1bp'], timeText: 'T' }, 'feie')).toBe(
    `<CB>通知</CB><BR>${'-'.repeat(32)}<BR>＜CUT> p<BR>${'-'.repeat(32)}<BR>T<BR><BR><BR><CUT>`,
  )
})

test('a notice keeps its quantity whole', () => {
  const notice = { lines: [`菜品：${'面'.repeat(12)} x12`] }
  expect(buildNoticeText(notice, 'feie', '58mm')).toContain(`面<BR>${'x12'.padStart(32)}<BR>`)
})

test('an unknown service is named', () => {
  expect(() => buildNoticeText({}, 'other')).toThrow('不支持的云打印服务商: other')
})
