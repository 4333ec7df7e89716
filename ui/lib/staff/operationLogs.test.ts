import { expect, test } from 'vitest'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { dayFigures, readOperations, type LogFilter } from './operationLogs'

const db = migratedDatabase()
db.exec(`
  INSERT INTO employees (id, username, password, name) VALUES (9007199254740993, 'li', 'x', '李明');
  INSERT INTO operation_logs (employee_id, type, module, action, details, created_at) VALUES
    (NULL, 'login', '登录认证', '登录失败', 'Excel', '2026-02-28 23:59:59'),
    (9007199254740993, 'create', '菜品管理', '新增菜品', NULL, '2026-03-01 00:00:00'),
    (9007199254740993, 'delete', '菜品管理', '删除菜品', NULL, '2026-03-01 12:00:00'),
    (NULL, 'fund', 'API', '退款', NULL, '2026-03-01 23:59:59'),
    (NULL, 'query', '系统', '导出数据', NULL, '2026-03-02 00:00:00'),
    (NULL, 'update', NULL, NULL, NULL, '2026-03-03 00:00:00')`)

const all: LogFilter = { keyword: '', type: '', employeeId: '', period: null }
const find = (filter: Partial<LogFilter>) => readOperations(queryRowsOf(db), { ...all, ...filter })

test('the newest operations come first, with the names of who did them', async () => {
  const operations = await find({})
  expect(operations.map((each) => [each.action, each.employee_name])).toEqual([
    [null, null],
    ['导出数据', null],
    ['退款', null],
    ['删除菜品', '李明'],
    ['新增菜品', '李明'],
    ['登录失败', null],
  ])
})

test('the figures of a day reach from midnight to midnight', () => {
  const { sql, params } = dayFigures('2026-03-01')
  expect(db.prepare(sql).get(...params)).toEqual({ total: 3, people: 1, created: 1, deleted: 1 })
})

test.each<[Partial<LogFilter>, string[]]>([
  [{ keyword: 'api' }, ['退款']],
  [{ keyword: '菜品', type: 'create' }, ['新增菜品']],
  [{ keyword: 'excel' }, []],
  [{ employeeId: '9007199254740993' }, ['删除菜品', '新增菜品']],
  [{ period: [new Date(2026, 2, 1, 12), new Date(2026, 2, 2)] }, ['导出数据', '退款', '删除菜品']],
  [{ period: [new Date(2026, 2, 1, 12, 1), new Date(2026, 2, 1, 23, 59)] }, ['退款']],
])('%j finds %j', async (filter, actions) => {
  const found = await find(filter)
  expect(found.map(({ action }) => action)).toEqual(actions)
})
