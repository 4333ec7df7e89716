/*
 * Holds the dishes, combos, categories and tags on sale as shallow refs and fills them through the
 * shared query function. Nothing is read until the caller runs one of the two loaders; from then
 * on a host event repeats the full load.
 */
import { ref, shallowRef } from 'vue'
import type { Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import { dbQuery } from '@/ui/core/database'
import { useHostEvent } from '@/ui/core/events'
import { readCategories } from '@/ui/lib/menu/categories'
import { readCombosOnSale } from '@/ui/lib/menu/combos'
import { readDishesOnSale, type Combo, type Dish } from '@/ui/lib/menu/dishes'
import { loadActiveTags } from '@/ui/lib/menu/tags'

interface Named {
  id: Id
  name: string
}

/** What the till sells. It follows what other windows and head office do to it. */
export function useMenu() {
  const dishes = shallowRef<Dish[]>([])
  const combos = shallowRef<Combo[]>([])
  const categories = shallowRef<Named[]>([])
  const tags = shallowRef<Named[]>([])
  const loaded = ref(false)

  /** A list that can't be read stays as it was. */
  const read = <T>(list: { value: T[] }, readList: (query: QueryRows) => Promise<T[]>) =>
    readList(dbQuery).then(
      (rows) => {
        list.value = rows
        return true
      },
      () => false,
    )

  // Combos and tags are left alone here. `loaded` follows the dishes, not the categories, and
  // `||=` keeps it true when a later read fails, since the earlier list is still shown.
  const loadDishes = () =>
    Promise.all([
      read(categories, readCategories),
      read(dishes, readDishesOnSale).then((success) => (loaded.value ||= success)),
    ])

  const load = () =>
    Promise.all([loadDishes(), read(combos, readCombosOnSale), read(tags, loadActiveTags)])

  useHostEvent('dish:changed', () => void load())

  return { dishes, combos, categories, tags, loaded, load, loadDishes }
}
