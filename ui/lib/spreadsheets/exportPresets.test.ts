/*
 * Runs single records through workbookRows with the real column lists and checks one cell each, so
 * the column's format and the workbook's rule for zeros are tested together. The last test covers
 * the shorter sets that are looked up by name.
 */
import { expect, test } from 'vitest'
import { workbookRows, type ExportColumn } from './exportColumns'
import {
  comboColumns,
  dishColumns,
  getColumnsForDataType,
  inventoryColumns,
  memberColumns,
  orderColumns,
  printHistoryColumns,
  tableColumns,
} from './exportPresets'

// Points of 0 come out as null because that column has no format; the stock columns bring their
// own and so keep the 0.
test.each<[string, ExportColumn[], object, unknown]>([
  ['折扣率', orderColumns, { discount_rate: 1.2 }, '无折扣'],
  ['折扣率', orderColumns, {}, '无折扣'],
  ['优惠金额', orderColumns, { discount_amount: 6, wipe_zero_amount: 0.5 }, '¥6.00'],
  [
    '优惠金额',
    orderColumns,
    { discount_amount: 6, reduction: 10.5, wipe_zero_amount: 0.5 },
    '¥10.00',
  ],
  ['支付方式', orderColumns, {}, '-'],
  ['支付方式', orderColumns, { payment_method: 'voucher' }, 'voucher'],
  ['状态', orderColumns, { status: 'partial_refunded' }, '部分退款'],
  ['积分', memberColumns, { points: 0 }, null],
  ['库存数量', dishColumns, { stock: 0 }, 0],
  ['成本价', dishColumns, { cost_price: 0 }, ''],
  ['标签', dishColumns, { tags: '招牌' }, '招牌'],
  ['标签', dishColumns, { tags: '{}' }, ''],
  ['当前库存', inventoryColumns(5), { stock: 0 }, 0],
  ['库存状态', inventoryColumns(5), { stock: 0 }, '缺货'],
  ['库存状态', inventoryColumns(5), { stock: 5 }, '库存不足'],
  ['库存状态', inventoryColumns(5), { stock: 5.5 }, '正常'],
  ['耗时', printHistoryColumns, { duration: 120 }, '120ms'],
  ['时间', printHistoryColumns, { created_at: '2026-03-01T12:30:05.123Z' }, '2026-03-01 12:30:05'],
  ['包含菜品数', comboColumns, { item_count: 0 }, 0],
  ['桌台类型', tableColumns, { type: null }, '普通桌'],
])('%s', (header, columns, record, expected) => {
  // The first row holds the headers, so a cell is found by its header and columns may move. A
  // header that is gone gives undefined, which no case expects.
  const [headers, cells] = workbookRows([record], columns)
  expect(cells[headers.indexOf(header)]).toBe(expected)
})

test('the short sets leave columns out, and an unknown list has none', () => {
  const headers = (type: string) => getColumnsForDataType(type).map(({ header }) => header)
  expect(headers('members').join()).toBe('会员编号,姓名,手机号,会员等级,余额,积分,累计消费,状态')
  expect(headers('logs')).not.toContain('IP地址')
  expect(headers('staff')).toEqual([])
})
