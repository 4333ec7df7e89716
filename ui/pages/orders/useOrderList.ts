/*
 * Keeps the state behind a list of orders: a reactive filter, a paged list, today's revenue
 * figures and a selection. Counting runs the search with the filter as it stands and keeps the
 * result, and the rows of a page are then read from that same result. A change of filter loads the
 * first page again, and new rows empty the selection.
 */
import { computed, reactive, watch } from 'vue'
import { getTodayLocalDate } from '@/common/time'
import { dbQuery } from '@/ui/core/database'
import { useLoad, usePagedLoad, watchTyping } from '@/ui/core/loading'
import { useSelection } from '@/ui/core/selection'
import { hasPermission } from '@/ui/core/staff/permissions'
import { getCurrentUserId } from '@/ui/core/staff/user'
import { findOrders, type OrderSearch, type Period } from '@/ui/lib/orders/orderList'
import { queryRevenueSummary, summarise } from '@/ui/lib/reports/revenue'

export function useOrderList() {
  const filter = reactive({ keyword: '', status: '', period: null as Period | null })
  const isFiltered = computed(() => !!(filter.keyword || filter.status || filter.period))

  // Without the permission view_all_orders the search carries the user's own id, otherwise
  // employeeId stays undefined.
  const search = (): OrderSearch => ({
    ...filter,
    keyword: filter.keyword.trim(),
    employeeId: hasPermission('view_all_orders') ? undefined : getCurrentUserId(),
  })

  const { data: today, load: loadTodayOrderStats } = useLoad(
    '今日统计加载失败：',
    () => queryRevenueSummary(dbQuery, [getTodayLocalDate(), getTodayLocalDate()]),
    summarise([]),
  )

  // Set by count and read by rows, so a count must have finished before the first page is read.
  let found: Awaited<ReturnType<typeof findOrders>>
  const list = usePagedLoad('加载订单失败：', {
    async count() {
      void loadTodayOrderStats()
      found = await findOrders(dbQuery, search())
      return found.total
    },
    rows: (limit, offset) => found.readPage(limit, offset),
  })

  const selection = useSelection(() => list.rows.value)
  watch(list.rows, selection.clear)

  watchTyping(() => filter.keyword, list.loadFirstPage)
  watch(() => [filter.status, filter.period], list.loadFirstPage)
  void list.load()

  return { ...list, filter, isFiltered, search, today, selection }
}
