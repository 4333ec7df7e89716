import { computed, ref } from 'vue'
import { dbQuery } from '@/ui/core/database'
import { useLoad, usePaging } from '@/ui/core/loading'
import { useSelection } from '@/ui/core/selection'
import {
  DEFAULT_THRESHOLD,
  levelOf,
  loadInventoryList,
  readRecentSales,
  readStockThreshold,
  type InventoryRow,
} from '@/ui/lib/menu/inventory'
import type { StockLevel } from '@/ui/lib/menu/stock'
import { sellOutDish, toggleStockManaged } from './stockActions'

export function useInventory() {
  const { data: threshold, load: loadStockThreshold } = useLoad(
    '加载库存预警值失败：',
    () => readStockThreshold(dbQuery),
    DEFAULT_THRESHOLD,
  )
  const {
    data: dishes,
    loading,
    loaded,
    // Old stock figures would be taken for today's.
    search: load,
  } = useLoad('加载菜品库存失败: ', () => loadInventoryList(dbQuery), [])
  // Read beside the list, which then need not wait for a month of orders.
  const { data: sales, load: loadSales } = useLoad<Map<string, number> | null>(
    '加载销量失败：',
    () => readRecentSales(dbQuery, new Date()),
    null,
  )

  void loadStockThreshold()
  void load().then(loadSales)

  const keyword = ref('')
  const level = ref<StockLevel>()
  const managed = computed(() => dishes.value.filter((dish) => dish.stock_enabled))
  const matching = computed(() => {
    const wanted = keyword.value.trim().toLowerCase()
    return dishes.value.filter(
      (dish) =>
        dish.name.toLowerCase().includes(wanted) &&
        (!level.value || levelOf(dish, threshold.value) === level.value),
    )
  })
  const { paging, shown } = usePaging(
    () => matching.value,
    () => [keyword.value, level.value],
  )

  /** Without a reload, which would move the row away from under the finger. */
  async function switchManaged(dish: InventoryRow, on: boolean) {
    if (!(await toggleStockManaged(dish, on))) return load()
    dishes.value = dishes.value.map((row) =>
      row.id === dish.id ? { ...row, stock_enabled: Number(on) } : row,
    )
  }

  async function sellOut(dish: InventoryRow) {
    const done = await sellOutDish(dish)
    void load()
    if (done) window.mensaro.dish.notifyChanged()
  }

  return {
    threshold,
    loadStockThreshold,
    dishes,
    managed,
    sales,
    loading,
    loaded,
    load,
    keyword,
    level,
    paging,
    shown,
    selection: useSelection(() => managed.value),
    switchManaged,
    sellOut,
  }
}
