import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { localNow } from '@/common/time'
import { act, fail, refuse, succeed } from '@/ui/core/actions'
import { dbGet, dbQuery, dbTransaction } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { addLog, entriesOf } from '@/ui/core/staff/operationLog'
import { hasPermission } from '@/ui/core/staff/permissions'
import { signature } from '@/ui/core/staff/signature'
import type { InventoryRow } from '@/ui/lib/menu/inventory'
import { stockChangeStatements, type Adjustment, type StockChange } from '@/ui/lib/menu/stock'
import { adjustmentLabel, watchForAdjustment } from '@/ui/lib/menu/stockTrail'
import { updateById } from '@/ui/lib/sql'

export const canManage = () => hasPermission('manage_inventory')
export const mayManage = () => canManage() || refuse('没有库存管理权限')

export const logged = entriesOf('库存管理')

export interface AdjustmentFields {
  kind: Adjustment
  quantity: number
  reason: string
}

export const toggleStockManaged = ({ id, name }: InventoryRow, on: boolean) =>
  act({
    write: () => mayManage() && updateById('dishes', id, { stock_enabled: Number(on) }),
    failure: '更新失败：',
    success: '更新成功',
    log: logged('修改库存管理状态', `${on ? '启用' : '停用'}菜品"${name}"的库存管理`),
  })

export const sellOutDish = ({ id, name }: InventoryRow) =>
  act({
    write: () => mayManage() && updateById('dishes', id, { status: 0, updated_at: localNow() }),
    failure: '沽清失败：',
    success: '已沽清',
    log: logged('沽清', `将菜品"${name}"沽清`),
  })

/** One opening of the dialog, which can look up what its last press sent. */
export interface Attempt {
  isWritten?: () => Promise<boolean>
}

/** Throws its failure. No guard can tell a second try from a second delivery; the attempt does. */
async function adjustOnce(dishId: Id, change: StockChange, attempt: Attempt = {}) {
  if (await attempt.isWritten?.()) return 'found'
  const by = signature()
  attempt.isWritten = await watchForAdjustment(dbQuery, dishId, change.kind, by.created_at)
  const reply = await dbTransaction(stockChangeStatements(dishId, change, by))
  if (reply.success || (await attempt.isWritten().catch(() => false))) return 'stored'
  throw new Error(reply.error)
}

export async function submitStockAdjustment(
  attempt: Attempt,
  dish: InventoryRow,
  fields: AdjustmentFields,
) {
  if (!mayManage()) return false
  if (fields.kind === 'reduce' && dish.stock <= 0) return refuse('当前库存已为 0，无需出库')
  const change = {
    ...fields,
    trailError: '菜品不存在或已删除',
    updateError: '库存更新失败（菜品已删除？）',
  }
  try {
    if ((await adjustOnce(dish.id, change, attempt)) === 'stored') succeed('库存调整成功')
    else refuse('上一次调整已经成功，本次没有再提交，请核对库存')
  } catch (error) {
    return fail('库存调整失败：', messageOf(error))
  }
  const after = await dbGet<{ stock: number }>('SELECT stock FROM dishes WHERE id = ?', [dish.id])
  const content = `菜品"${dish.name}"库存调整（${adjustmentLabel(fields.kind)}），当前库存 ${after.data?.stock ?? '未知'}`
  void addLog(logged('调整库存', content))
  return true
}

/** Each dish commits or fails by itself. Answers whether the batch was run. */
export async function submitBatchStockAdjustment(dishes: InventoryRow[], fields: AdjustmentFields) {
  if (!mayManage()) return false
  if (!dishes.length) return refuse('请先选择菜品')
  const question = `确定要批量${adjustmentLabel(fields.kind)} ${dishes.length} 个菜品的库存吗？`
  if (!(await confirmAction(question, { title: '确认批量调整' }))) return false

  const change = { ...fields, reason: fields.reason || '批量调整' }
  let failed = 0
  for (const { id, name } of dishes) {
    await adjustOnce(id, change).catch((error) => {
      failed++
      console.error(`批量调整失败 [${name}]:`, messageOf(error))
    })
  }
  if (failed) refuse(`批量调整完成，成功 ${dishes.length - failed} 个，失败 ${failed} 个`)
  else succeed(`批量调整成功，共调整 ${dishes.length} 个菜品`)
  return true
}
