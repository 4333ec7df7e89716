/*
 * Checks what stays on show when answers come late, reads fail or rows disappear. The tests settle
 * the reads themselves or serve them from arrays. Failure messages land in `told` instead of on
 * the page, and it is emptied before each test.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { nextTick, ref } from 'vue'
import { useLoad, usePagedLoad, usePaging } from './loading'

/**
 * Hoisted because `vi.mock` is moved above the imports and its factory uses this array.
 */
const told = vi.hoisted(() => [] as string[])
vi.mock('element-plus', () => ({ ElMessage: { error: (text: string) => told.push(text) } }))
beforeEach(() => void (told.length = 0))

const numbers = (count: number) => Array.from({ length: count }, (_, index) => index + 1)

test('a late answer is dropped, and a failure leaves what was shown', async () => {
  const reads: { resolve(text: string): void; reject(error: Error): void }[] = []
  const read = () => new Promise<string>((resolve, reject) => reads.push({ resolve, reject }))
  const { data, loading, loaded, load } = useLoad('加载失败：', read, '')

  // Both loads are under way before either is answered, and the second is answered first.
  const [early, late] = [load(), load()]
  reads[1].resolve('new')
  await late
  reads[0].resolve('old')
  expect([await early, data.value, loading.value]).toEqual([false, 'new', false])

  const failing = load()
  reads[2].reject(new Error('磁盘已满'))
  expect([await failing, data.value, loaded.value]).toEqual([false, 'new', false])
  expect(told).toEqual(['加载失败：磁盘已满'])
})

test('rows in memory: the last page that is left, and the first one for a new filter', async () => {
  const [rows, filter] = [ref(numbers(5)), ref('')]
  const { paging, shown } = usePaging(
    () => rows.value,
    () => filter.value,
    2,
  )
  // Five rows in twos make three pages; with four rows left, page 3 is clamped to page 2, which
  // holds rows 3 and 4.
  paging.value = { ...paging.value, page: 3 }
  rows.value = numbers(4)
  expect(shown.value).toEqual([3, 4])
  filter.value = 'x'
  // The watcher that goes back to the first page runs only with the next flush.
  await nextTick()
  expect(shown.value).toEqual([1, 2])
})

test('rows read by the page: the last page that is left, also after more have come', async () => {
  let all = numbers(5)
  const { rows, paging, load } = usePagedLoad(
    '',
    {
      count: async () => all.length,
      rows: async (limit, offset) => all.slice(offset, offset + limit),
    },
    2,
  )
  paging.value = { ...paging.value, page: 3 }
  await vi.waitFor(() => expect(rows.value).toEqual([5]))
  all = numbers(4)
  await load()
  // The clamped page 2 has become the wanted one, so a third page coming back does not bring the
  // old page 3 with it.
  all = numbers(6)
  await load()
  expect([rows.value, paging.value]).toEqual([[3, 4], { page: 2, size: 2, total: 6 }])
})

test('rows of the last search are gone when the next one fails, and stay when a page does', async () => {
  let broken = false
  const { rows, paging, load, loadFirstPage } = usePagedLoad('', {
    count: async () => 60,
    async rows(limit) {
      if (broken) throw new Error('磁盘已满')
      return numbers(limit)
    },
  })
  paging.value = { ...paging.value, size: 2 }
  // Setting `paging` starts a load but hands back no promise to await.
  await vi.waitFor(() => expect(rows.value).toHaveLength(2))
  broken = true
  await load()
  expect(rows.value).toHaveLength(2)
  // This goes through `search`, which puts the initial empty value back on failure, while the
  // plain `load` above leaves the rows.
  await loadFirstPage()
  expect([rows.value, paging.value.total]).toEqual([[], 0])
  broken = false
  await load()
  // The page size of 2 outlives the failure, because the empty value with its size of 20 is never
  // taken over as wanted.
  expect(rows.value).toHaveLength(2)
})
