/*
 * Checks how one spreadsheet row becomes a dish or a list of refusals. `read` lays the cells of a
 * case over a valid row and sends header and row through `readDishRows`; one table states what is
 * read, the next what is refused. The last two tests build their input by hand, for rows with an
 * empty first cell and for the text of the error report.
 */
import { expect, test } from 'vitest'
import { importErrorReport, readDishRows, refusedTexts } from './dishImport'

type Cells = Record<string, string | number | boolean>

/**
 * The extra first column with its "x" keeps the first cell filled, since a row without one is
 * passed over before its faults are looked at.
 */
function read(cells: Cells) {
  const filled: Cells = { 菜品名称: '面', 分类名称: '主食', '价格*': '12.50', ...cells }
  return readDishRows([
    ['行', ...Object.keys(filled)],
    ['x', ...Object.values(filled)],
  ])
}

test.each<[Cells, object]>([
  [{}, { price: 12.5, cost_price: null, unit: '份', stock: 0, tags: null, sort: 0, status: 1 }],
  [{ 标签: ' 招牌, 辣 ,,' }, { tags: '["招牌","辣"]' }],
  [{ 标签: '招牌，辣' }, { tags: '["招牌，辣"]' }],
  [
    { 成本价: '12元', 排序: 3.7 },
    { cost_price: 12, sort: 3 },
  ],
  [
    { 启用库存: true, 库存数量: 2.5 },
    { stock_enabled: 1, stock: 2.5 },
  ],
  [
    { 启用库存: '否', 库存数量: -1 },
    { stock_enabled: 0, stock: -1 },
  ],
  [
    { 启用库存: '否', 库存数量: '很多' },
    { stock_enabled: 0, stock: null },
  ],
  [{ 状态: '上架' }, { status: 1 }],
  [{ 状态: '停' }, { status: 0 }],
])('the row %j is read as %j', (cells, expected) => {
  expect(read(cells)).toMatchObject({ dishes: [expected], errors: [] })
})

// "12元" is refused as a price though it passes as a cost price, and 0.004 is refused because it is
// rounded to 0 before the check.
test.each<[Cells, string[]]>([
  [
    {
      菜品名称: ' ',
      分类名称: '',
      '价格*': 0,
      成本价: '贵',
      启用库存: '是',
      库存数量: -1,
      排序: 'a',
    },
    [
      '菜品名称不能为空',
      '分类名称不能为空',
      '价格必须是大于0的数字',
      '成本价必须是非负数字',
      '启用库存时，库存数量必须是非负整数',
      '排序必须是数字',
    ],
  ],
  [{ '价格*': '12元' }, ['价格必须是大于0的数字']],
  [{ '价格*': 0.004 }, ['价格必须是大于0的数字']],
  [{ '价格*': true }, ['价格必须是大于0的数字']],
  [{ 启用库存: '是', 库存数量: '很多' }, ['启用库存时，库存数量必须是非负整数']],
])('the row %j is refused', (cells, errors) => {
  expect(read(cells)).toMatchObject({ dishes: [], errors: [{ row: 2, errors }] })
})

test('a row whose first cell is empty or 0 is passed over, and named if it holds anything', () => {
  // The four rows are 2 to 5 of the spreadsheet. [] and [0] hold nothing else and go unnamed,
  // while [' '] counts as filled and is refused for its contents.
  const sheet = readDishRows([['分类名称', '菜品名称'], [], [undefined, '面', 12], [0], [' ']])
  expect(sheet).toMatchObject({ dishes: [], errors: [{ row: 5 }], total: 4 })
  expect(refusedTexts(sheet)).toEqual([
    '第 5 行：菜品名称不能为空；分类名称不能为空；价格必须是大于0的数字',
    '1 行首列为空，未导入',
  ])
})

test('the error report keeps quotes well-formed and runs no formula', () => {
  const refused = { row: 3, errors: ['甲', '乙'], data: ['=1+1', '6"披萨', null, 5] }
  expect(importErrorReport([refused])).toBe(
    `\uFEFF行号,错误信息,原始数据\n3,"甲; 乙","'=1+1 | 6""披萨 |  | 5"`,
  )
})
