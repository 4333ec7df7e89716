import { computed, ref, watch } from 'vue'
import { sameId, type Id } from '@/common/id'
import { dbQuery } from '@/ui/core/database'
import { useHostEvent } from '@/ui/core/events'
import { useLoad, usePaging } from '@/ui/core/loading'
import { useSelection } from '@/ui/core/selection'
import { readCategories } from '@/ui/lib/menu/categories'
import type { DishRow } from '@/ui/lib/menu/dishes'
import { filterDishes, loadDishList, noFilter, type StockFilter } from '@/ui/lib/menu/dishList'

export const ALL = 0

export function useDishList() {
  const tab = ref<Id>(ALL)
  const keyword = ref('')
  const filter = ref(noFilter())

  const { data: categories, load: loadCategories } = useLoad(
    '加载分类失败：',
    () => readCategories(dbQuery),
    [],
  )
  const {
    data: dishes,
    loading,
    loaded,
    load,
    search,
  } = useLoad(
    '加载菜品失败：',
    () => loadDishList(dbQuery, tab.value === ALL ? undefined : tab.value),
    [],
  )

  const matching = computed(() => filterDishes(dishes.value, keyword.value, filter.value))
  const { paging, shown } = usePaging(
    () => matching.value,
    () => tab.value,
  )
  const selection = useSelection(() => shown.value)

  const categoryWith = (id: Id | null | undefined) =>
    categories.value.find((category) => sameId(category.id, id))

  watch(tab, search)
  watch(categories, () => categoryWith(tab.value) || (tab.value = ALL))
  // Or rows that were ticked on another page would be again on the way back.
  watch(
    [tab, keyword, () => JSON.stringify(filter.value), () => paging.value.page],
    selection.clear,
  )
  const loadAll = () => Promise.all([loadCategories(), load()])
  void loadAll()
  // Other windows change them, and so does head office.
  useHostEvent('dish:changed', () => void loadAll())

  function applyStockCardFilter(kind: StockFilter) {
    const isSet = filter.value.stock === kind
    filter.value.stock = isSet ? 'all' : kind
    if (!isSet) tab.value = ALL
  }

  /** Reloads also after a failure, which often means that the rows on screen are old. */
  async function after(action: boolean | Promise<boolean>): Promise<boolean> {
    const done = await action
    // This page hears of it too.
    if (done) window.mensaro.dish.notifyChanged()
    else void load()
    return done
  }

  async function afterBatch(action: Promise<boolean>): Promise<boolean> {
    const done = await after(action)
    if (done) selection.clear()
    return done
  }

  return {
    tab,
    keyword,
    filter,
    categories,
    loadCategories,
    categoryName: (dish: DishRow) => categoryWith(dish.category_id)?.name ?? '未分类',
    dishes,
    loading,
    loaded,
    load,
    paging,
    shown,
    selection,
    applyStockCardFilter,
    after,
    afterBatch,
  }
}
