import { ref } from 'vue'
import { failWithError, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction, showNotice } from '@/ui/core/dialogs'
import { removeUnusedImages } from '@/ui/core/images'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { detailImages, hasComeDown, type DishRow } from '@/ui/lib/menu/dishes'
import {
  deleteUnsoldDishes,
  findDishReferences,
  type DishReferences,
} from '@/ui/lib/menu/dishReferences'
import { changeDishes, firstNames, logged } from './dishActions'

type References = DishReferences<DishRow>[]

function showDeleteBlocked(refused: References): void {
  if (!refused.length) return
  const lines = [
    '以下菜品无法删除：',
    ...refused.map(({ dish, reasons }) => `「${dish.name}」：${reasons.join('，')}`),
    '',
    '请先在套餐管理/盘点记录中移除相关引用；存在于历史订单的菜品不可删除（可改为沽清/下架）。',
  ]
  void showNotice(lines.join('\n'), '删除被阻止', '知道了')
}

async function confirmClearStockTrail(withTrail: References): Promise<boolean> {
  if (!withTrail.length) return true
  const names = withTrail.map(({ dish }) => dish.name).join('、')
  return confirmAction(
    `以下菜品存在库存调整/盘点留痕，删除后留痕将一并清空：\n${names}\n\n确认删除？`,
    { title: '清空留痕确认', confirm: '确认删除' },
  )
}

/** The search for references reads all old orders, which takes a moment in a large store. */
export const searching = ref(false)

/** Deletes those that nothing refers to, and explains the others. */
async function deleteFree(dishes: DishRow[], failure: string) {
  searching.value = true
  const found = await findDishReferences(dbQuery, dishes).catch((error) =>
    failWithError(failure, error),
  )
  searching.value = false
  if (!found) return false
  const refused = found.references.filter(({ reasons }) => reasons.length)
  const free = found.references.filter(({ reasons }) => !reasons.length)
  const trailMayGo = await confirmClearStockTrail(free.filter(({ hasTrail }) => hasTrail))
  const deleted = free.filter(({ hasTrail }) => trailMayGo || !hasTrail).map(({ dish }) => dish)

  const ids = deleted.map(({ id }) => id)
  const count =
    ids.length && (await changeDishes(deleteUnsoldDishes(ids, found.newestLine), '删除失败：'))
  showDeleteBlocked(refused)
  if (!count) return false
  void removeUnusedImages(deleted.flatMap((dish) => [dish.image, ...detailImages(dish)]))
  return { count, deleted, refused: refused.length }
}

const comesAgain = (dishes: DishRow[]) =>
  dishes.some(hasComeDown) ? '\n若是总部下发的菜品，可能随同步重新出现，不再售卖请改为沽清。' : ''

export async function deleteDish(dish: DishRow): Promise<boolean> {
  if (!(await checkPermission('dish_delete'))) return false
  if (
    !(await confirmAction(`确认删除该菜品？删除后无法恢复${comesAgain([dish])}`, { title: '警告' }))
  )
    return false
  if (!(await deleteFree([dish], '删除失败：'))) return false
  return succeed('删除成功', logged('删除菜品', `删除菜品「${dish.name}」（售价 ${dish.price}）`))
}

export async function batchDeleteDishes(dishes: DishRow[]): Promise<boolean> {
  if (!(await checkPermission('dish_delete'))) return false
  const confirmed = await confirmAction(
    `确认删除 ${dishes.length} 个菜品？此操作不可恢复！${comesAgain(dishes)}`,
    {
      title: '批量删除',
      type: 'error',
      confirm: '确认删除',
      danger: true,
    },
  )
  const outcome = confirmed && (await deleteFree(dishes, '批量删除失败：'))
  if (!outcome) return false
  const { count, deleted, refused } = outcome
  const kept = refused ? `；${refused} 个因被引用未删除` : ''
  return succeed(
    `成功删除 ${count} 个菜品`,
    logged('批量删除', `批量删除 ${count} 个菜品：${firstNames(deleted)}${kept}`),
  )
}
