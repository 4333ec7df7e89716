import { ref, shallowRef } from 'vue'
import type { Id } from '@/common/id'
import { dbQuery } from '@/ui/core/database'
import { useHostEvent } from '@/ui/core/events'
import type { Combo, Dish } from '@/ui/lib/menu/dishes'

interface Named {
  id: Id
  name: string
}

/** What the till sells. The dishes follow what other windows do to them. */
export function useMenu() {
  const dishes = shallowRef<Dish[]>([])
  const combos = shallowRef<Combo[]>([])
  const categories = shallowRef<Named[]>([])
  const tags = shallowRef<Named[]>([])
  const loaded = ref(false)

  async function read<T>(list: { value: T[] }, sql: string) {
    const reply = await dbQuery<T>(sql)
    if (reply.success) list.value = reply.data
    return reply.success
  }

  const loadDishes = () =>
    Promise.all([
      read(categories, 'SELECT * FROM dish_categories WHERE parent_id = 0 ORDER BY sort, id'),
      read(
        dishes,
        `SELECT id, name, price, image, category_id, status, tags, time_limit, stock, stock_enabled,
           is_weight, unit, spec_mode, created_at
         FROM dishes WHERE status IN (0, 1) ORDER BY sort DESC, id`,
      ).then((success) => (loaded.value ||= success)),
    ])

  const load = () =>
    Promise.all([
      loadDishes(),
      read(combos, 'SELECT * FROM combo_packages WHERE status = 1 ORDER BY sort, id DESC'),
      read(tags, 'SELECT id, name FROM dish_tags WHERE status = 1 ORDER BY sort, id'),
    ])

  useHostEvent('dish:changed', () => void loadDishes())

  return { dishes, combos, categories, tags, loaded, load, loadDishes }
}
