import { expect, test } from 'vitest'
import { tillAndOffice } from '@/testing/till'
import { until } from '@/testing/timers'
import { overlapSince } from './pull'

const dish = (id: number, updatedAt?: string) => ({
  id,
  updatedAt,
  data: { name: `菜${id}`, price: 1 },
})

test.each([
  ['', ''],
  ['2028-03-01 00:00:10', '2028-02-29 23:59:40'],
  ['2030-01-01T00:00:05.900', '2029-12-31 23:59:35'],
  ['mark 12', 'mark 12'],
])('the watermark "%s" asks from "%s"', (watermark, since) => {
  expect(overlapSince(watermark)).toBe(since)
})

test("pages follow each other by offset, then by the last item in the reply's order", async () => {
  const { office, sync, rows } = await tillAndOffice()
  const category = { id: '1900000000000000001', updatedAt: 'T2', data: { name: '新分类' } }
  const ofCategory = {
    id: 3,
    updatedAt: 'T1',
    data: { name: '菜', price: 1, categoryId: category.id },
  }
  office.answer(
    'pull',
    { changes: { dish: [dish(1)] }, hasMore: true },
    { changes: { dish: [ofCategory], category: [category], unit: [] }, hasMore: true },
    { changes: { dish: [dish(4)] }, hasMore: true, serverTime: '2030-01-01 09:00:00' },
    {},
  )
  expect(await sync.pull()).toEqual({
    success: true,
    appliedCount: 4,
    hasMore: false,
    serverTime: '2030-01-01 09:00:00',
  })
  expect(rows('SELECT id FROM dishes')).toHaveLength(3)
  const asked = office.received('pull').map(({ fields }) => [fields.offset, fields.cursorId])
  expect(asked).toEqual([
    [0, undefined],
    [1000, undefined],
    [1000, category.id],
    [1000, category.id],
  ])

  await sync.pull(null)
  expect(office.received('pull')[4].fields).toMatchObject({
    lastSyncTime: '2030-01-01 08:59:30',
    offset: 0,
  })
})

test('a row that fails costs only itself, and holds the watermark', async () => {
  const { sync, pullRows, rows, isUpToDate } = await tillAndOffice()
  const dishes = [
    { id: 1, name: '甲', price: 1 },
    { id: 2, name: null, price: 1 },
    { id: 3, name: '丙', price: 1 },
  ]
  expect(await pullRows({ dish: dishes })).toMatchObject({ success: true, appliedCount: 2 })
  expect(rows('SELECT id FROM dishes ORDER BY id')).toEqual([{ id: 1 }, { id: 3 }])
  expect(isUpToDate()).toBe(false)
  expect(sync.journal.readSyncLog(1)).toMatchObject([
    {
      status: 'partial',
      message: '1 类数据应用失败',
      detail: '[{"direction":"pull","dataType":"dish","count":1,"reason":"写入本地数据库失败"}]',
    },
  ])
})

test('a long pull goes on with its token after others have lost it', async () => {
  const { office, sync } = await tillAndOffice()
  office.rules.pageSize = 1
  for (const name of ['米饭', '面条']) office.add('dish', { name, price: 2 })
  const release = office.hold('pull')
  const pull = sync.pull()
  await until(() => office.received('pull').length)
  sync.config.dropToken(sync.config.syncToken)
  release()
  expect(await pull).toMatchObject({ success: true, appliedCount: 2 })
})

test('a pull of no types leaves the watermark where it is', async () => {
  const { sync } = await tillAndOffice()
  await sync.pull([])
  expect(sync.config.lastSyncTime).toBe('')
})

test('a watermark that is emptied during a pull stays empty', async () => {
  const { office, sync, pullRows } = await tillAndOffice()
  await pullRows({})
  const release = office.hold('pull')
  const pull = sync.pull()
  await until(() => office.received('pull').length === 2)
  sync.saveConfig({ lastSyncTime: '' })
  release()
  await pull
  expect(sync.config.lastSyncTime).toBe('')
})

const page = (data: unknown) => JSON.stringify({ code: 200, data })
const ending = (changes: string) =>
  `{"code":200,"data":{"serverTime":"2030-01-01 09:00:00","changes":${changes},"deletions":{"constructor":[1],"dish":7,"unit":[{},null,"x"]}}}`

test.each([
  ['no JSON', '<html>', false],
  ['a list', '[]', false],
  ['no data', page(undefined), false],
  ['changes as text', page({ changes: 'dish' }), false],
  ['a record for a list', page({ changes: { dish: dish(1) }, serverTime: 'later' }), false],
  [
    'the same page for ever',
    page({ changes: { unit: [{ id: 70, updatedAt: 'T', data: { name: '扎' } }] }, hasMore: true }),
    false,
  ],
  [
    'the same page for ever, without a cursor',
    page({ changes: { unknown: [{}] }, hasMore: true }),
    false,
  ],
  ['empty pages for ever', page({ hasMore: true }), false],
  [
    'unknown types',
    ending('{"__proto__":[{"id":1}],"toString":[{"id":1}],"points_exchange_record":[{"id":1}]}'),
    true,
  ],
  [
    'items that are none',
    ending('{"dish":[null,7,[],{"id":{}},{"id":"1 OR 1"}],"member":[{"id":1,"data":"x"}]}'),
    true,
  ],
  [
    'unknown columns',
    ending(
      '{"unit":[{"id":70,"data":{"name":"扎","__proto__":{"polluted":1},"sort = 1; --":1,"localModified":1}}]}',
    ),
    true,
  ],
])('a reply with %s does no harm, and the next cycle runs', async (_, body, success) => {
  const { office, sync, rows, marks, events } = await tillAndOffice()
  office.rules.trouble = ({ name }) => (name === 'pull' ? { body } : undefined)
  expect(await sync.pull()).toMatchObject({ success })
  expect(sync.config.lastSyncTime).toBe(success ? '2030-01-01 09:00:00' : '')
  expect(events('sync:failed')).toHaveLength(success ? 0 : 1)
  expect(new Set(marks('units'))).toEqual(new Set([0]))
  expect({}).not.toHaveProperty('polluted')

  office.rules.trouble = undefined
  office.add('dish', { name: '米饭', price: 2 })
  await sync.syncCycle()
  expect(rows('SELECT name FROM dishes')).toEqual([{ name: '米饭' }])
})
