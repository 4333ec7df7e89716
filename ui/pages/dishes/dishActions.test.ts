import { beforeEach, describe, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { declined, ElMessageBox, told } from '@/testing/messages'
import { loseAnswer, openPageBridge } from '@/testing/pageBridge'
import { dbQuery } from '@/ui/core/database'
import { useUserStore } from '@/ui/core/staff/user'
import type { Attempt } from '@/ui/core/writeOnce'
import { readCategories } from '@/ui/lib/menu/categories'
import type { DishRow } from '@/ui/lib/menu/dishes'
import { dishFields } from '@/ui/lib/menu/dishForm'
import { readDishRows, refusedTexts } from '@/ui/lib/menu/dishImport'
import { categoryActions } from './categoryActions'
import { batchDeleteDishes, deleteDish } from './deleteDishes'
import { batchAdjustPrice, batchAdjustStock, batchSetSaleStatus } from './dishActions'
import { runDishImport } from './importDishes'
import { saveDish } from './saveDish'

vi.mock('element-plus', () => import('@/testing/messages'))

const fish = '9007199254740993'

let db: Connection
let removed: string[]
const dishes = () => db.prepare('SELECT * FROM dishes ORDER BY id').all<DishRow>()
const names = () => dishes().map(({ name }) => name)
const named = (name: string) => dishes().find((dish) => dish.name === name)!

const sell = (dishId: string | number) =>
  db.exec(`INSERT INTO order_items (order_id, dish_id, dish_name, price, quantity)
           VALUES (1, ${dishId}, '', 1, 1)`)

beforeEach(() => {
  db = openPageBridge()
  removed = []
  Object.assign(window.mensaro, {
    dish: { notifyChanged() {} },
    image: { delete: async (path: string) => ({ success: removed.push(path) > 0 }) },
  })
  useUserStore().setUser({ id: 1, username: 'a', name: '张', role: '老板', permissions: [] })
  db.exec(`
    INSERT INTO dishes (id, name, category_id, price, barcode) VALUES
      (1, '面', 1, 10, 'A100'), (2, '饭', 1, 2, ''), (3, '汤', 2, 8, ''), (${fish}, '鱼', 1, 60, '');
    INSERT INTO orders (id, order_no, original_amount, final_amount) VALUES (1, 'A', 1, 1)`)
})

describe('deleting', () => {
  test('spares what is referred to, and what the user keeps for its trail', async () => {
    sell(fish)
    db.exec(`
      WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
      INSERT INTO order_items (order_id, dish_id, dish_name, price, quantity, local_modified)
      SELECT 1, 9007199254740992, '', 1, 1, 1 FROM n;
      INSERT INTO combo_packages (id, name, price) VALUES (1, '午餐', 20);
      INSERT INTO combo_package_items (combo_id, dish_id) VALUES (1, 1), (1, 1)`)
    await batchAdjustStock({}, [named('饭')], 'add', 5, false)
    declined.push('留痕')

    expect(await batchDeleteDishes(dishes())).toBe(true)
    expect(names()).toEqual(['面', '饭', '鱼'])
    expect(told.slice(-2)).toEqual([
      expect.stringContaining('\n「面」：被套餐「午餐」引用\n「鱼」：存在于历史订单中\n'),
      '成功删除 1 个菜品',
    ])
  })

  test('stops when the references cannot be read', async () => {
    db.exec('ALTER TABLE order_items RENAME TO away')
    expect(await deleteDish(named('面'))).toBe(false)
    expect(told.at(-1)).toContain('删除失败：')
    expect(names()).toContain('面')
  })

  test('spares a dish that is sold while the last question stands', async () => {
    await batchAdjustStock({}, [named('饭')], 'add', 5, false)
    const confirm = vi.spyOn(ElMessageBox, 'confirm')
    confirm.mockResolvedValueOnce().mockImplementationOnce(async () => sell(2))
    expect(await deleteDish(named('饭'))).toBe(false)
    expect(names()).toContain('饭')
  })

  test('removes only the pictures that no dish and no combo shows', async () => {
    const details = db.prepare('UPDATE dishes SET detail_images = ? WHERE id = ?')
    details.run(JSON.stringify(['dishes/2.png', 'data:image/png;base64,A', 'dishes/3.png']), 1)
    details.run(JSON.stringify(['dishes\\2.png']), 2)
    db.exec(`
      UPDATE dishes SET image = 'dishes/1.png' WHERE id = 1;
      INSERT INTO combo_packages (name, price, image) VALUES ('午餐', 20, 'dishes/1.png')`)
    await deleteDish(named('面'))
    await vi.waitFor(() => expect(removed).toEqual(['dishes/3.png']))
  })
})

test.each([
  ['批量调价失败：', (rows: DishRow[]) => batchAdjustPrice({}, rows, 'increase', 1)],
  ['批量调库存失败：', (rows: DishRow[]) => batchAdjustStock({}, rows, 'set', 9, true)],
  ['操作失败：', (rows: DishRow[]) => batchSetSaleStatus(rows.slice(-1), 0)],
])('"%s" is said of a dish that is gone, and nothing is changed', async (failure, batch) => {
  const listed = dishes()
  db.exec(`DELETE FROM dishes WHERE id = ${fish}`)
  expect(await batch(listed)).toBe(false)
  expect(told.at(-1)).toBe(`${failure}记录不存在或已删除`)
  expect(dishes()).toEqual(listed.slice(0, -1))
})

test('no batch makes a dish free', async () => {
  expect(await batchAdjustPrice({}, dishes(), 'decrease', 2)).toBe(false)
  expect(told.at(-1)).toContain('「饭」的售价会变成 0')
  expect(named('面').price).toBe(10)
})

const soup = readDishRows([
  ['菜品名称', '分类名称', '价格'],
  ['虾', '热菜', 5],
]).dishes

test.each<[string, (attempt: Attempt) => Promise<boolean>, () => unknown, unknown]>([
  ['price', (each) => batchAdjustPrice(each, dishes(), 'increase', 1), () => named('面').price, 11],
  [
    'stock',
    (each) => batchAdjustStock(each, dishes(), 'add', 5, false),
    () => named('面').stock,
    5,
  ],
  ['import', (each) => runDishImport(each, soup), () => dishes().length, 5],
])('a batch of %s whose answer was lost is booked once', async (_, run, look, once) => {
  vi.spyOn(console, 'error').mockReturnValueOnce()
  const attempt = {}
  loseAnswer()
  expect([await run(attempt), await run(attempt)]).toEqual([true, true])
  expect([look(), told.at(-1)]).toEqual([once, expect.stringContaining('没有再提交')])
})

test('a taken barcode stops the save, and a namesake in the category asks', async () => {
  const noodles = dishFields(named('面'))
  declined.push('同名')
  expect(await saveDish(noodles, null)).toBe(false)
  expect(await saveDish({ ...noodles, barcode: '' }, null)).toBe(false)
  expect(await saveDish(noodles, { id: 1, opened: noodles })).toBe(true)
  expect(await saveDish({ ...noodles, barcode: '', category_id: 2 }, null)).toBe(true)
  expect(told).toEqual([
    '条形码已被菜品「面」使用',
    '该分类下已存在同名菜品「面」，仍要保存吗？',
    '更新成功',
    '新增成功',
  ])
})

test('a drag writes only the categories whose number changes', async () => {
  db.exec(`UPDATE dish_categories
    SET sort = id - 1, server_id = id, parent_id = NULL, local_modified = -1`)
  const [first, second, ...rest] = await readCategories(dbQuery)
  const actions = categoryActions(vi.fn(), vi.fn())
  await actions.saveCategoryOrder([second, first, ...rest])
  expect(db.prepare('SELECT id, sort FROM dish_categories WHERE local_modified').all()).toEqual([
    { id: 1, sort: 1 },
    { id: 2, sort: 0 },
  ])
  expect(await actions.deleteCategory(rest[0])).toBe(false)
  expect(told.at(-1)).toContain('总部下发')
  db.exec(`INSERT INTO sync_config (key, value) VALUES ('parked:category:${rest[0].id}', '{}')`)
  expect(await actions.deleteCategory(rest[0])).toBe(true)
})

test('an import takes the last category of a name, and skips rows without one', async () => {
  db.exec(`INSERT INTO dish_categories (id, name, parent_id) VALUES (${fish}, '热菜', 1)`)
  const sheet = readDishRows([
    ['菜品名称', '分类名称', '价格', '库存数量'],
    ['虾', '热菜', 100 / 3, 'abc'],
    ['茶', '饮料', 5],
    ['酒', '热菜', '贵'],
  ])
  expect(await runDishImport({}, sheet.dishes, refusedTexts(sheet))).toBe(true)
  expect(named('虾')).toMatchObject({ category_id: fish, price: 33.33, stock: null })
  expect(told).toEqual([
    expect.stringContaining('第 4 行：价格必须是大于0的数字\n菜品"茶"的分类"饮料"不存在\n'),
    '导入成功 1 条，跳过 1 条',
  ])

  declined.push('已经存在')
  expect(await runDishImport({}, sheet.dishes)).toBe(false)
  expect(told.at(-1)).toContain('1 条数据中有 1 条的菜品已经存在')
  expect(dishes()).toHaveLength(5)

  expect(await runDishImport({}, sheet.dishes.slice(1))).toBe(false)
  expect(told.at(-1)).toBe('导入失败：菜品"茶"的分类"饮料"不存在')
})

test.each(['[{"dateRange":["2026-03-01","2026-03-31"]}]', '[{"times":[]}]'])(
  'a new price is saved beside a period that came without windows (%s)',
  async (period) => {
    db.prepare("UPDATE dishes SET time_limit = ? WHERE name = '面'").run(period)
    const opened = dishFields(named('面'))
    expect(await saveDish({ ...opened, price: 12 }, { id: 1, opened })).toBe(true)
    expect(named('面')).toMatchObject({ price: 12, time_limit: period })
  },
)
