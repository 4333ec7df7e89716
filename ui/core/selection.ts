import { computed, reactive } from 'vue'
import type { Id } from '@/common/id'

/** Ticked rows, kept by id: they outlast a reload and a turn of the page, as a table's own don't. */
export function useSelection<Row extends { id: Id }>(selectable: () => Row[]) {
  const ids = reactive(new Set<Id>())

  /** In the order in which they were ticked. */
  const rows = computed(() => {
    const byId = new Map(selectable().map((row) => [row.id, row]))
    return [...ids].flatMap((id) => byId.get(id) ?? [])
  })

  function tick(some: { id: Id }[], on: boolean) {
    for (const { id } of some) {
      if (on) ids.add(id)
      else ids.delete(id)
    }
  }

  const clear = () => ids.clear()

  /** Everything that `BatchActionBar` takes. */
  const bar = computed(() => {
    const [selectedCount, totalCount] = [rows.value.length, selectable().length]
    return {
      selectedCount,
      totalCount,
      isAllSelected: selectedCount === totalCount,
      isIndeterminate: selectedCount < totalCount,
      onToggleAll: (on: boolean) => tick(selectable(), on),
      onClearSelection: clear,
    }
  })

  return { rows, bar, has: (row: { id: Id }) => ids.has(row.id), tick, clear }
}
