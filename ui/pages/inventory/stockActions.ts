import { messageOf } from '@/common/error'
import { localNow } from '@/common/time'
import { act, refuse, succeed } from '@/ui/core/actions'
import { dbGet, dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { addLog, entriesOf } from '@/ui/core/staff/operationLog'
import { hasPermission } from '@/ui/core/staff/permissions'
import { signature } from '@/ui/core/staff/signature'
import { actOnce, writeOnce, type Attempt } from '@/ui/core/writeOnce'
import type { InventoryRow } from '@/ui/lib/menu/inventory'
import type { Adjustment } from '@/ui/lib/menu/stock'
import { adjustmentLabel, stockBooking } from '@/ui/lib/menu/stockTrail'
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
  const done = await actOnce(attempt, stockBooking(dbQuery, [dish], change, signature()), {
    failure: '库存调整失败：',
    success: '库存调整成功',
  })
  if (!done) return false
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
  for (const dish of dishes) {
    await writeOnce(stockBooking(dbQuery, [dish], change, signature())).catch((error) => {
      failed++
      console.error(`批量调整失败 [${dish.name}]:`, messageOf(error))
    })
  }
  if (failed) refuse(`批量调整完成，成功 ${dishes.length - failed} 个，失败 ${failed} 个`)
  else succeed(`批量调整成功，共调整 ${dishes.length} 个菜品`)
  return true
}
