import { computed, onScopeDispose, ref, shallowRef, watch, type ShallowRef } from 'vue'
import { failWithError } from './actions'

/**
 * What a page reads and shows. `read` throws when it fails: the reason is then told behind
 * `failure`, and what was shown stays. Only the latest load counts, and none after the page is left.
 */
export function useLoad<Data>(failure: string, read: () => Promise<Data>, initial: NoInfer<Data>) {
  const data: ShallowRef<Data> = shallowRef(initial)
  const loading = ref(false)
  /** The latest load has ended well. */
  const loaded = ref(false)
  let latest = 0
  onScopeDispose(() => latest++, true)

  async function load(): Promise<boolean> {
    const mine = ++latest
    loading.value = true
    loaded.value = false
    try {
      const found = await read()
      if (mine !== latest) return false
      data.value = found
      return (loaded.value = true)
    } catch (error) {
      return mine === latest && failWithError(failure, error)
    } finally {
      if (mine === latest) loading.value = false
    }
  }

  /** Loads what was asked for anew: what was found before must not pass for it when that fails. */
  async function search(): Promise<boolean> {
    const found = await load()
    if (!loading.value && !loaded.value) data.value = initial
    return found
  }

  return { data, loading, loaded, load, search }
}

/** Searches once the typing pauses, and not for every key. */
export function watchTyping(typed: () => unknown, search: () => unknown): void {
  watch(typed, (_now, _before, onCleanup) => {
    const timer = setTimeout(search, 300)
    onCleanup(() => clearTimeout(timer))
  })
}

/** The model of `Pager`. */
export interface Paging {
  page: number
  size: number
  total: number
}

const clamped = ({ page, size, total }: Paging): Paging => ({
  page: Math.max(1, Math.min(page, Math.ceil(total / size))),
  size,
  total,
})

/** Pages through rows that are all in memory; a change of `filter` goes back to the first page. */
export function usePaging<Row>(rows: () => Row[], filter: () => unknown, size = 20) {
  const wanted = ref({ page: 1, size })
  watch(filter, () => (wanted.value.page = 1), { deep: true })
  const paging = computed({
    get: () => clamped({ ...wanted.value, total: rows().length }),
    set: ({ page, size }) => (wanted.value = { page, size }),
  })
  const shown = computed(() => {
    const { page, size } = paging.value
    return rows().slice((page - 1) * size, page * size)
  })
  return { paging, shown }
}

interface PagedSource<Row> {
  count(): Promise<number>
  rows(limit: number, offset: number): Promise<Row[]>
}

/** `useLoad` for rows that are read a page at a time. */
export function usePagedLoad<Row>(failure: string, source: PagedSource<Row>, size = 20) {
  let wanted = { page: 1, size }
  const read = async () => {
    const paging = clamped({ ...wanted, total: await source.count() })
    return { paging, rows: await source.rows(paging.size, (paging.page - 1) * paging.size) }
  }
  const empty = { paging: { ...wanted, total: 0 }, rows: [] }
  const { data, loading, loaded, load: readWanted, search } = useLoad(failure, read, empty)
  watch(data, (found) => found !== empty && (wanted = found.paging), { flush: 'sync' })

  function turnTo(next: typeof wanted) {
    wanted = next
    return readWanted()
  }

  function loadFirstPage() {
    wanted = { ...wanted, page: 1 }
    return search()
  }

  return {
    rows: computed(() => data.value.rows),
    paging: computed({ get: () => data.value.paging, set: turnTo }),
    loading,
    loaded,
    load: readWanted,
    loadFirstPage,
  }
}
