import iconv from 'iconv-lite'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { OrderData } from '@/host/services/printing/printJob'
import { startFakePrinter } from '@/testing/fakes/printer'
import { noticeLines, printKitchen, printLines, printReceipt, testPrinter } from './documents'

const order: OrderData = {
  storeName: '老张面馆',
  orderNo: 'A0012',
  tableName: '8号桌',
  orderTime: '2026-01-05 08:03:09',
  cashier: '小李',
  customerNo: '17',
  items: [
    { dish_name: '红烧牛肉面', quantity: 2, subtotal: 56 },
    {
      dish_name: '特别推荐的招牌手工现包鲜虾猪肉馅大馄饨（加量）',
      quantity: 0.525,
      subtotal: 1234.5,
      remark: '少辣\n不要葱',
      is_added: 1,
    },
  ],
  originalAmount: 1290.5,
  additionalFees: [{ fee_name: '茶位费', amount: 4 }],
  discountAmount: 10.1,
  finalAmount: 1284.4,
  paymentMethod: '微信支付',
}

const ESC = '\x1b'
const CENTER = `${ESC}a\x01`
const LEFT = `${ESC}a\0`
const TITLE = `${ESC}-\x01${ESC}E\x01`
const BOLD = `${ESC}-\0${ESC}E\x01`
const PLAIN = `${ESC}-\0${ESC}E\0`
const DOUBLE = '\x1d!\x11'
const SINGLE = '\x1d!\0'
const CUT = `${ESC}d\x03\x1dV\0`
const FONT_A = `${ESC}M\0`
const dashes = '-'.repeat(32)
const equals = '='.repeat(32)

let printer: Awaited<ReturnType<typeof startFakePrinter>>

beforeEach(async () => {
  vi.spyOn(console, 'debug').mockImplementation(() => {})
  vi.spyOn(console, 'error').mockImplementation(() => {})
  printer = await startFakePrinter()
})
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  await printer.close()
})

const printed = () => iconv.decode(Buffer.concat(printer.jobs), 'gbk')

describe('on paper', () => {
  test('a receipt', async () => {
    expect(await printReceipt(order, printer.config)).toEqual({ success: true })
    expect(printed()).toBe(
      [
        `${FONT_A}${CENTER}${TITLE}${DOUBLE}老张面馆`,
        `${PLAIN}${SINGLE}${dashes}`,
        `${LEFT}订单号: A0012`,
        '桌台号: 8号桌',
        '时间: 2026-01-05 08:03:09',
        '收银员: 小李',
        dashes,
        '菜品明细:',
        '红烧牛肉面                 x2    ￥56.00',
        '特别推荐的招牌手工现包鲜虾猪肉馅大馄饨（加量）',
        '                               x0.525  ￥1234.50',
        '  备注: 少辣',
        '不要葱',
        dashes,
        '                      原价: ￥1290.50',
        '                        茶位费: ￥4.00',
        '                       折扣: -￥10.10',
        `${BOLD}${DOUBLE}         实付: ￥1284.40`,
        `${PLAIN}${SINGLE}${dashes}`,
        '支付方式: 微信支付',
        CENTER,
        '谢谢惠顾，欢迎再次光临！',
        '',
        '',
        CUT,
      ].join('\n'),
    )
  })

  test('a kitchen ticket', async () => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 0, 5, 0, 3, 9) })
    await printKitchen({ ...order, tableName: null, customerNo: null }, printer.config)
    expect(printed()).toBe(
      [
        `${FONT_A}${CENTER}${TITLE}${DOUBLE}厨房单`,
        `${PLAIN}${SINGLE}${equals}`,
        `${LEFT}订单号: A0012`,
        '桌台: -',
        '下单时间: 2026-01-05 08:03:09',
        '顾客编号: -',
        equals,
        `${BOLD}${DOUBLE}菜品清单`,
        `${PLAIN}${SINGLE}${DOUBLE}1. 红烧牛肉面 x2`,
        SINGLE,
        `${BOLD}【加菜】`,
        `${PLAIN}${DOUBLE}2. 特别推荐的招牌手工现包鲜虾猪肉馅大馄饨（加量）`,
        '                  x0.525',
        `${SINGLE}   备注: 少辣`,
        '不要葱',
        '',
        equals,
        '打印时间: 2026/1/5 00:03:09',
        '',
        '',
        CUT,
      ].join('\n'),
    )
  })

  test('a notice, and the test page', async () => {
    const notice = { title: '退菜通知', lines: ['桌台：8', '红烧牛肉面 x1'], timeText: '08:03' }
    await printLines(noticeLines(notice), printer.config)
    await testPrinter(printer.config)
    expect(printed()).toBe(
      ['退菜通知', dashes, '桌台：8', '红烧牛肉面 x1', dashes, '08:03', '', '', CUT].join('\n') +
        [`${FONT_A}${CENTER}打印机测试`, 'Test Printer', '连接成功！', '', CUT].join('\n'),
    )
  })
})

describe('58 mm paper keeps every figure whole', () => {
  const lines = () =>
    printed()
      .replace(/\x1b[-EaM].|\x1d!./gs, '')
      .split('\n')
  const dish = (dish_name: string, quantity: number, subtotal = 0) => ({
    dish_name,
    quantity,
    subtotal,
  })

  test.each([
    [{ items: [dish('红烧牛肉面', 12, 336)] }, ['红烧牛肉面        x12   ￥336.00']],
    [{ items: [dish('招牌手工鲜虾大馄饨', 12, 336)] }, ['招牌手工鲜虾大馄饨 x12  ￥336.00']],
    [
      { items: [dish('招牌手工鲜虾猪肉馄饨', 12, 336)] },
      ['招牌手工鲜虾猪肉馄饨', '                  x12   ￥336.00'],
    ],
    [{ finalAmount: 142.5 }, ['  实付: ￥142.50']],
    [{ finalAmount: 123456 }, ['实付:', '     ￥123456.00']],
    [{ totals: [] }, ['订单号: A0012', '顾客编号: 17', '桌台号: 8号桌']],
    [
      {
        totals: [
          { label: '会员日全场满150减30元', text: '-¥30.00' },
          { label: '应付', text: '¥120.00' },
        ],
        paymentMethod: '',
      },
      [
        ' 会员日全场满150减30元: -￥30.00',
        '  应付: ￥120.00',
        dashes,
        '',
        '谢谢惠顾，欢迎再次光临！',
      ],
    ],
  ])('on a receipt with %j', async (part, expected) => {
    await printReceipt({ ...order, ...part }, printer.config, '58mm')
    expect(lines().join('\n')).toContain(`\n${expected.join('\n')}\n`)
  })

  test('in the kitchen', async () => {
    const items = [dish('宫保鸡丁', 12), dish('红烧牛肉面', 12)]
    await printKitchen({ ...order, items }, printer.config, '58mm')
    await printLines([`${'面'.repeat(15)} x12`], printer.config, '58mm')
    expect(lines().filter((line) => line.includes('x12'))).toEqual([
      '1. 宫保鸡丁 x12',
      'x12'.padStart(16),
      'x12'.padStart(32),
    ])
    await printKitchen({ ...order, items: [] }, printer.config, '58mm')
    expect(lines()).toContain('暂无新菜品')
  })
})

test('text of customers cannot command the printer', async () => {
  const openDrawer = '\x1bp\0\x32\xc8'
  await printLines([`少辣${openDrawer}😀✓\x10\x14\x01`], printer.config)
  expect(printed()).toBe(`少辣p2??√\n\n\n${CUT}`)
})

test.each([
  ['菜品明细', { ...order, items: undefined }],
  ['红烧牛肉面', { ...order, items: [{ dish_name: '红烧牛肉面', quantity: 1 }] }],
  ['实付', { ...order, finalAmount: NaN }],
])('an order without its %s prints nothing', async (missing, broken) => {
  await expect(printReceipt(broken as OrderData, printer.config)).rejects.toThrow(missing)
  expect(printer.jobs).toEqual([])
})
