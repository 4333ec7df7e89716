import type { Id } from '@/common/id'
import { localNow } from '@/common/time'
import { act, fail, refuse } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { removeUnusedImages } from '@/ui/core/images'
import {
  barcodeOwner,
  createDish,
  hasNamesake,
  updateDish,
  type DishFields,
} from '@/ui/lib/menu/dishForm'
import { saleWindowProblem } from '@/ui/lib/menu/saleWindows'
import { ensureDefaults, missingSpecName } from '@/ui/lib/menu/specForm'
import { moneyRule, requiredRule, requiredSelectRule } from '@/ui/lib/validators'
import { logged } from './dishActions'

export const dishRules = {
  name: [
    { ...requiredRule('菜品名称'), whitespace: true },
    { max: 50, message: '菜品名称不能超过 50 个字符', trigger: 'blur' },
  ],
  category_id: [requiredSelectRule('分类')],
  price: [
    requiredRule('售价'),
    moneyRule,
    { type: 'number' as const, min: 0.01, message: '售价必须大于 0', trigger: 'blur' },
    { type: 'number' as const, max: 999999.99, message: '售价不能超过 999999.99', trigger: 'blur' },
  ],
  barcode: [
    { pattern: /^[\w-]{4,32}$/, message: '条形码须为 4-32 位字母/数字/-/_', trigger: 'blur' },
  ],
  stock: [requiredRule('库存数量')],
}

interface Edited {
  id: Id
  /** The fields as they were when the editor opened. */
  opened: DishFields
}

async function mayBeSaved(fields: DishFields, edited: Edited | null): Promise<boolean> {
  // Those that came like this don't hold up a new price.
  const hasNewTimes =
    JSON.stringify(fields.time_periods) !== JSON.stringify(edited?.opened.time_periods)
  const problem = fields.time_limit_enabled && hasNewTimes && saleWindowProblem(fields.time_periods)
  if (problem) return refuse(problem)
  if (fields.spec_mode === 'multi') {
    const missing = missingSpecName(fields.spec_groups)
    if (missing) return refuse(missing)
    ensureDefaults(fields.spec_groups, edited?.opened.spec_groups ?? [])
  }
  const ownId = edited?.id ?? null
  const owner = await barcodeOwner(dbQuery, fields.barcode.trim(), ownId)
  if (owner) return fail('', `条形码已被菜品「${owner}」使用`)
  if (!(await hasNamesake(dbQuery, fields, ownId))) return true
  return confirmAction(`该分类下已存在同名菜品「${fields.name.trim()}」，仍要保存吗？`, {
    title: '重名提示',
    confirm: '仍要保存',
    cancel: '返回修改',
  })
}

function logOf({ name, price }: DishFields, opened?: DishFields) {
  if (!opened) return logged('新增菜品', `新增菜品「${name.trim()}」，售价 ${price}`)
  const change = opened.price === price ? '' : `，价格 ${opened.price} → ${price}`
  return logged('编辑菜品', `编辑菜品「${name.trim()}」${change}`)
}

export async function saveDish(fields: DishFields, edited: Edited | null): Promise<boolean> {
  const verb = edited ? '更新' : '新增'
  const saved = await act({
    right: edited ? 'dish_edit' : 'dish_create',
    write: async () =>
      (await mayBeSaved(fields, edited)) &&
      (edited ? updateDish(edited.id, edited.opened, fields, localNow()) : createDish(fields)),
    failure: `${verb}失败：`,
    success: `${verb}成功`,
    log: logOf(fields, edited?.opened),
  })
  if (saved && edited && edited.opened.image !== fields.image)
    void removeUnusedImages([edited.opened.image])
  return saved
}
