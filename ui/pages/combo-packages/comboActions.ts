/*
 * Saves, switches on or off and deletes combos, and guards each of these by the operator's rights
 * and the combo's origin. The guards tell the user why they refuse and yield false, so they can be
 * chained with && and the first refusal ends the chain. What passes goes to act, with the
 * statements to write, the messages and a log entry.
 */
import { localNow } from '@/common/time'
import { act, fail, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { removeUnusedImages } from '@/ui/core/images'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { hasPermission } from '@/ui/core/staff/permissions'
import {
  comboStatements,
  isComboNameTaken,
  isHeadOfficeCombo,
  type ComboFields,
  type ComboRow,
} from '@/ui/lib/menu/combos'
import { deleteById, updateById } from '@/ui/lib/sql'

/**
 * The labels complete the refusal in may, as in 没有删除套餐权限.
 */
const rights = {
  combo_create: '新增套餐',
  combo_edit: '编辑套餐',
  combo_manage: '套餐上下架',
  combo_delete: '删除套餐',
}

const may = (right: keyof typeof rights) =>
  hasPermission(right) || fail('', `没有${rights[right]}权限`)

const isOwn = (combo: ComboRow) =>
  !isHeadOfficeCombo(combo) || refuse('该套餐由总部下发，门店仅可停用；编辑/删除请由总部操作')

/** Deleting is open to every till, since the one that made the combo may be gone. */
const isOfThisTill = (combo: ComboRow) =>
  !combo.is_other_tills ||
  refuse('该套餐由本店另一台收银机创建，请在那台收银机上编辑，或删除后在本机重建')

/** Without a combo: whether one may be added. */
export const mayEdit = (combo: ComboRow | null) =>
  combo ? may('combo_edit') && isOwn(combo) && isOfThisTill(combo) : may('combo_create')

const logged = entriesOf('套餐管理')

export async function saveCombo(combo: ComboRow | null, fields: ComboFields): Promise<boolean> {
  const { name, price, dishes, image } = fields
  if (!mayEdit(combo)) return false
  if (!dishes.length) return refuse('请至少添加一道菜品')
  // Null stands for a new combo. An existing id also goes into the name check, so that a combo
  // doesn't clash with itself.
  const id = combo?.id ?? null
  const action = combo ? '编辑套餐' : '新增套餐'
  const saved = await act({
    write: async () =>
      (await isComboNameTaken(dbQuery, name, id))
        ? refuse(`已存在同名套餐「${name}」，请修改名称`)
        : comboStatements(id, fields, localNow()),
    failure: '保存失败: ',
    success: combo ? '更新成功' : '创建成功',
    log: logged(action, `${action}「${name}」（价格 ¥${price}，${dishes.length} 道菜品）`),
  })
  // The old picture is given up only once the new row is stored; after a failed save the combo
  // still shows it. Nobody waits for the removal.
  if (saved && combo && combo.image !== image) void removeUnusedImages([combo.image])
  return saved
}

/**
 * There is no check of origin here, because a store may disable a combo that head office has sent
 * down. Any status other than 1 becomes 1.
 */
export function toggleComboStatus({ id, name, status }: ComboRow, reload: () => unknown) {
  const word = status === 1 ? '禁用' : '启用'
  return act({
    write: () =>
      may('combo_manage') && updateById('combo_packages', id, { status: status === 1 ? 0 : 1 }),
    failure: '操作失败：',
    success: `已${word}`,
    log: logged(`${word}套餐`, `套餐「${name}」${word}`),
    reload,
  })
}

export async function deleteCombo(combo: ComboRow, reload: () => unknown) {
  const { id, name, price } = combo
  // Both checks come before act, so nobody is asked to confirm a deletion that is then refused.
  if (!may('combo_delete') || !isOwn(combo)) return false
  return act({
    question: { text: `确定要删除套餐"${name}"吗？` },
    write: deleteById('combo_packages', id),
    failure: '删除失败：',
    success: '删除成功',
    log: logged('删除套餐', `删除套餐「${name}」（ID: ${id}，价格 ¥${price}）`),
    reload,
  })
}
