/*
 * Adds, renames, sorts and deletes dish categories. Each action hands act a write that yields
 * either statements or false after a refusal. They all go through change, which tells the page and
 * the host only when act has succeeded.
 */
import { act, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { headOfficeOnly, isHeadOfficeRow } from '@/ui/lib/headOffice'
import { categoryOrder, type Category } from '@/ui/lib/menu/categories'
import { readRow } from '@/ui/lib/read'
import { deleteById, insertInto, updateById } from '@/ui/lib/sql'

const right = 'category_manage'

/**
 * A name of blanks alone counts as empty; the writes below store the trimmed name.
 */
const isNamed = (name: string) => !!name.trim() || refuse('请输入分类名称')

/** Only what it held has kept it here, as the sync has noted. */
const isDeletedUpThere = ({ server_id }: Category) =>
  readRow(dbQuery, 'SELECT 1 FROM sync_config WHERE key = ?', [`parked:category:${server_id}`])

/**
 * The question comes last, after the reads that can rule the deletion out.
 */
async function mayDelete(category: Category): Promise<boolean> {
  // A category from head office can go only if the sync has left a note for it, such as
  // parked:category:7 for server id 7.
  if (isHeadOfficeRow(category) && !(await isDeletedUpThere(category)))
    return refuse(headOfficeOnly)
  // One dish is enough to keep the category, so the search stops at the first.
  if (await readRow(dbQuery, 'SELECT 1 FROM dishes WHERE category_id = ? LIMIT 1', [category.id]))
    return refuse('该分类下有菜品，无法删除')
  return confirmAction('确认删除该分类？')
}

export function categoryActions(reload: () => unknown, changed: () => void) {
  async function change(action: Parameters<typeof act>[0]): Promise<boolean> {
    // The reload is part of act, while changed and the notice to the host are skipped after a
    // refusal or failure.
    if (!(await act({ ...action, reload }))) return false
    changed()
    window.mensaro.dish.notifyChanged()
    return true
  }

  return {
    addCategory: (name: string) =>
      change({
        right,
        write: () =>
          isNamed(name) &&
          insertInto('dish_categories', { name: name.trim(), parent_id: 0, sort: 0 }),
        failure: '添加失败：',
        success: '添加成功',
      }),

    saveCategory: ({ id, name, sort }: Omit<Category, 'server_id'>) =>
      change({
        right,
        write: () =>
          isNamed(name) && updateById('dish_categories', id, { name: name.trim(), sort }),
        failure: '更新失败：',
        success: '更新成功',
      }),

    deleteCategory: (category: Category) =>
      change({
        right,
        // A function, so that the checks run when act asks for the statements, not when the action
        // is put together.
        write: async () =>
          (await mayDelete(category)) && deleteById('dish_categories', category.id),
        failure: '删除失败：',
        success: '删除成功',
      }),

    saveCategoryOrder: (categories: Category[]) =>
      change({
        write: categoryOrder(categories),
        failure: '更新排序失败：',
        success: '排序已更新',
      }),
  }
}
