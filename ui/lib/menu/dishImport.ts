/*
 * Turns the rows of a dish spreadsheet into insert statements, and supplies the template workbook
 * and the error report that go with it. `readDishRows` finds the columns by their header text and
 * lets `readDish` convert and check each row that has a first cell. The dishes that pass go to
 * `planImport`, which looks up their category names in the database and builds the inserts. It
 * only reads: running the statements is left to the caller. The template uses the same headers
 * that `readDish` asks for, so the two must change together.
 */
import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { csvCell } from '@/ui/lib/spreadsheets/csv'
import type { CellValue } from '@/ui/lib/spreadsheets/exportColumns'
import { insertInto } from '@/ui/lib/sql'

/**
 * All fields but `category_name` are handed to the insert under their own names, so a field added
 * here needs a column of that name in `dishes`.
 */
export interface ImportedDish {
  name: string
  category_name: string
  price: number
  cost_price: number | null
  unit: string
  stock_enabled: 0 | 1
  /**
   * Null when the cell holds no readable number, which passes only while stock keeping is off.
   */
  stock: number | null
  /** JSON list of tag names. */
  tags: string | null
  spec_mode: 'multi' | 'none'
  sort: number
  status: 0 | 1
  description: string
  remark: string
}

export interface RefusedRow {
  /** Counted like the spreadsheet does, the header being row 1. */
  row: number
  errors: string[]
  data: CellValue[]
}

export interface DishImport {
  success: true
  dishes: ImportedDish[]
  errors: RefusedRow[]
  /** Rows that only lack their first cell, as the lower ones of merged cells do. */
  headless: number
  /**
   * Rows below the header, blank ones included, so it can exceed dishes, errors and headless rows
   * taken together.
   */
  total: number
}

/**
 * A boolean cell becomes "true" or "false", which is why "true" is among the words that switch
 * stock keeping on.
 */
const textOf = (cell: CellValue) => String(cell ?? '').trim()

const isNonNegative = (value: number) => Number.isFinite(value) && value >= 0

function columnPlaces(header: CellValue[]): Map<string, number> {
  const places = new Map<string, number>()
  header.forEach((cell, place) => {
    // Dropping the asterisk makes "价格*" and "价格" the same column. If a header occurs twice, the
    // later column wins.
    if (cell) places.set(String(cell).replace('*', '').trim(), place)
  })
  return places
}

/**
 * `textIn` gives the trimmed text under a header, or an empty one if the column is absent. The
 * dish is built even from a faulty row, so it may hold NaN and is fit for use only when `errors`
 * is empty.
 */
function readDish(textIn: (header: string) => string) {
  // parseFloat takes the number a text begins with: "12元" gives 12, "很多" gives NaN, and an empty
  // cell counts as 0. The price goes through Number instead, which turns "12元" into NaN and so has
  // it refused.
  const numberIn = (header: string) => parseFloat(textIn(header) || '0')
  const tags = textIn('标签')
    .split(',')
    .map((tag) => tag.trim())
    .filter(Boolean)
  const stock = numberIn('库存数量')

  const dish: ImportedDish = {
    name: textIn('菜品名称'),
    category_name: textIn('分类名称'),
    // A cell that holds a formula has more places than it shows.
    price: roundTo(Number(textIn('价格'))),
    cost_price: textIn('成本价') ? roundTo(numberIn('成本价')) : null,
    unit: textIn('单位') || '份',
    stock_enabled: ['是', '1', 'true'].includes(textIn('启用库存')) ? 1 : 0,
    stock: Number.isFinite(stock) ? stock : null,
    tags: tags.length ? JSON.stringify(tags) : null,
    spec_mode: textIn('规格模式') === '多规格' ? 'multi' : 'none',
    sort: Math.trunc(numberIn('排序')),
    status: ['', '在售', '上架'].includes(textIn('状态')) ? 1 : 0,
    description: textIn('描述'),
    remark: textIn('备注'),
  }

  const errors: string[] = []
  if (!dish.name) errors.push('菜品名称不能为空')
  if (!dish.category_name) errors.push('分类名称不能为空')
  // The price is already rounded here, so 0.004 has become 0 and is refused. An empty price cell
  // ends up here too, as Number('') is 0.
  if (!(isNonNegative(dish.price) && dish.price > 0)) errors.push('价格必须是大于0的数字')
  if (dish.cost_price !== null && !isNonNegative(dish.cost_price)) {
    errors.push('成本价必须是非负数字')
  }
  // Looks at the number as read, not at `dish.stock`, where NaN has become null. With stock
  // keeping off, -1 is kept as it is and "很多" is stored as null, both without an error.
  if (dish.stock_enabled && !isNonNegative(stock)) {
    errors.push('启用库存时，库存数量必须是非负整数')
  }
  // NaN survives Math.trunc, so a text such as "a" is caught here, while 3.7 has become 3.
  if (!Number.isFinite(dish.sort)) errors.push('排序必须是数字')
  return { dish, errors }
}

const withoutCategory = ({ name, category_name }: ImportedDish) =>
  `菜品"${name}"的分类"${category_name}"不存在`

/** Reads the rows of a filled-in sheet; a row that has faults never stops the others. */
export function readDishRows([header, ...rows]: CellValue[][]): DishImport {
  const places = columnPlaces(header)
  const result: DishImport = {
    success: true,
    dishes: [],
    errors: [],
    headless: 0,
    total: rows.length,
  }
  rows.forEach((data, index) => {
    // Whichever column stands first decides: a missing, empty or 0 cell there passes the row over.
    // A cell of blanks only is still filled and goes on to the checks.
    if (!data[0]) {
      if (data.slice(1).some((cell) => textOf(cell))) result.headless++
      return
    }
    // An unknown header leads to place -1, which reads as undefined and then as empty text.
    // Optional columns may thus be left out, while a sheet without a name column has each row
    // refused.
    const { dish, errors } = readDish((name) => textOf(data[places.get(name) ?? -1]))
    // Index 0 is row 2 of the spreadsheet. This holds only if blank rows were left in place when
    // the sheet was read.
    if (errors.length) result.errors.push({ row: index + 2, errors, data })
    else result.dishes.push(dish)
  })
  return result
}

export const headlessText = (count: number) => `${count} 行首列为空，未导入`

/** What is to be said of the rows that never reach the import. */
export const refusedTexts = ({ errors, headless }: DishImport): string[] => [
  ...errors.map(({ row, errors }) => `第 ${row} 行：${errors.join('；')}`),
  ...(headless ? [headlessText(headless)] : []),
]

/**
 * The id is put into text, so 3 and "3" make the same key: "3 面" for 面 in category 3.
 */
const placeOf = (category: Id, name: string) => `${category} ${name}`

/**
 * One insert for each dish whose category exists, and what is to be said of each other one.
 * `known` counts the dishes that stand in their category already and will stand there twice.
 */
export async function planImport(query: QueryRows, dishes: ImportedDish[], now: string) {
  const categories = await readRows<{ id: Id; name: string }>(
    query,
    'SELECT id, name FROM dish_categories ORDER BY id',
  )
  // Names must match exactly. Of two categories with the same name the one with the higher id
  // wins, as later entries replace earlier ones.
  const idByName = new Map(categories.map(({ id, name }) => [name, id]))
  const stored = await readRows<{ category_id: Id; name: string }>(
    query,
    'SELECT category_id, name FROM dishes',
  )
  // Holds what was stored before the import and isn't added to below, so two equal rows of one
  // sheet don't count as known because of each other.
  const taken = new Set(stored.map(({ category_id, name }) => placeOf(category_id, name)))
  let known = 0
  const statements: GuardedStatement[] = []
  const skipped: string[] = []
  for (const imported of dishes) {
    // The name is taken out because the table refers to a category by its id; what remains becomes
    // the columns.
    const { category_name, ...dish } = imported
    const category_id = idByName.get(category_name)
    if (category_id === undefined) {
      skipped.push(withoutCategory(imported))
      continue
    }
    if (taken.has(placeOf(category_id, dish.name))) known++
    statements.push(insertInto('dishes', { ...dish, category_id, created_at: now }))
  }
  return { statements, skipped, known }
}

/**
 * Empty cells leave their place between the bars: ['面', null, 5] gives "面 |  | 5".
 */
export const cellsText = (cells: CellValue[]): string => cells.join(' | ')

/**
 * The byte order mark lets spreadsheet programs recognise UTF-8, without which Chinese text may
 * come out garbled. The row number is the only value that goes in without `csvCell`.
 */
export const importErrorReport = (refused: RefusedRow[]): string =>
  [
    '\uFEFF行号,错误信息,原始数据',
    ...refused.map(
      ({ row, errors, data }) => `${row},${csvCell(errors.join('; '))},${csvCell(cellsText(data))}`,
    ),
  ].join('\n')

interface TemplateSheet {
  sheet: string
  data: CellValue[][]
  /**
   * Widths go by position, one for each column of `data`.
   */
  columns: { width: number }[]
}

const widths = (...characters: number[]) => characters.map((width) => ({ width }))

/**
 * Each line is split at its bars, so no cell may contain one, and two bars in a row leave a cell
 * empty, like the stock of 可乐. The samples are ordinary rows: left in the sheet, they are imported
 * wherever their categories exist.
 */
const templateDishes: TemplateSheet = {
  sheet: '菜品数据',
  columns: widths(20, 15, 10, 10, 10, 10, 10, 20, 10, 8, 10, 30, 40),
  data: [
    '菜品名称*|分类名称*|价格*|成本价|单位|启用库存|库存数量|标签|规格模式|排序|状态|描述|备注',
    '宫保鸡丁|热菜|38.00|18.00|份|是|100|招牌,辣|单规格|1|在售|经典川菜|',
    '清蒸鲈鱼|热菜|58.00|28.00|份|是|50|新品,海鲜|单规格|2|在售|新鲜鲈鱼|',
    '可乐|饮料|8.00|3.00|瓶|否||饮品|多规格|1|在售|冰镇饮料|多规格菜品需在系统中手动配置规格详情',
  ].map((row) => row.split('|')),
}

/**
 * Tells users in words what `readDish` does, defaults included, so a changed rule there needs its
 * sentence changed here.
 */
const templateNotes: TemplateSheet = {
  sheet: '字段说明',
  columns: widths(15, 12, 60, 20),
  data: [
    ['字段名', '是否必填', '说明', '示例'],
    ['菜品名称', '必填', '菜品的名称', '宫保鸡丁'],
    ['分类名称', '必填', '菜品所属分类的名称，需与系统中的分类名称一致', '热菜'],
    ['价格', '必填', '菜品售价，单位：元', '38.00'],
    ['成本价', '选填', '菜品成本价，单位：元', '18.00'],
    ['单位', '选填', '计量单位', '份'],
    ['启用库存', '选填', '是否启用库存管理，填写"是"或"否"，默认为"否"', '是'],
    ['库存数量', '选填', '当前库存数量，启用库存时有效', '100'],
    ['标签', '选填', '菜品标签，多个标签用英文逗号分隔', '招牌,辣'],
    [
      '规格模式',
      '选填',
      '填写"单规格"或"多规格"，默认为"单规格"（即无规格）。多规格菜品需在导入后手动配置规格详情',
      '单规格',
    ],
    ['排序', '选填', '排序值，数字越大越靠前', '1'],
    [
      '状态',
      '选填',
      '菜品状态，填写"在售"或"沽清"，默认为"在售"（兼容旧模板的"上架"/"下架"）',
      '在售',
    ],
    ['描述', '选填', '菜品描述信息', '经典川菜'],
    ['备注', '选填', '其他备注信息', ''],
  ],
}

/** The workbook that users fill in; the categories stand on a sheet of their own to copy from. */
export function dishTemplateSheets(categories: { id: Id; name: string }[]): TemplateSheet[] {
  // The id column is for information only; the import looks categories up by name.
  const reference: TemplateSheet = {
    sheet: '分类参考',
    columns: widths(20, 10),
    data: [['分类名称', '分类ID'], ...categories.map(({ id, name }) => [name, id])],
  }
  return [templateDishes, templateNotes, ...(categories.length ? [reference] : [])]
}
