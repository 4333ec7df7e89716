import { computed, ref } from 'vue'
import { localNow } from '@/common/time'
import { act, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbTransaction } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { signature } from '@/ui/core/staff/signature'
import {
  cancelCheck,
  completeCheck,
  differenceOf,
  isCounted,
  readStockCheck,
  saveCount,
  saveRemark,
  type CheckLine,
  type StockCheck,
} from '@/ui/lib/menu/stockChecks'
import { logged, mayManage } from './stockActions'

export interface TypedLine extends CheckLine {
  /** What stands in the field; it is the line's count once it has been stored. */
  typed: number | null
}

/** The one stock count that is open on the page. */
export function useStockCheck() {
  const check = ref<StockCheck>()
  const lines = ref<TypedLine[]>([])
  const counted = computed(() => lines.value.filter(isCounted).length)
  const differing = computed(() => lines.value.filter(differenceOf).length)

  async function open(checkNo: string): Promise<boolean> {
    const found = await readStockCheck(dbQuery, checkNo).catch((error) =>
      failWithError('加载盘点明细失败：', error),
    )
    if (!found) return false
    check.value = found.check
    lines.value = found.lines.map((line) => ({ ...line, typed: line.actual_stock }))
    return true
  }

  /** The tap on "complete" is also what leaves the last field and stores its count. */
  let saving: Promise<unknown> = Promise.resolve()

  async function storeCount(line: TypedLine, count: number | null) {
    const now = localNow()
    const saved =
      count !== null &&
      mayManage() &&
      (await act({
        write: saveCount(line, count, now),
        failure: '保存盘点数量失败：',
      }))
    if (saved) Object.assign(line, { actual_stock: count, checked_at: now })
    else line.typed = line.actual_stock
  }

  async function storeRemark(line: TypedLine) {
    const { remark } = line
    if (!mayManage()) return
    if (await act({ write: saveRemark(line), failure: '保存备注失败：' })) {
      line.stored_remark = remark
    }
  }

  function saveCheckItemCount(line: TypedLine) {
    const count = line.typed
    return (saving = saving.then(() => storeCount(line, count)))
  }

  const saveCheckItemRemark = (line: TypedLine) => (saving = saving.then(() => storeRemark(line)))

  async function cancelStockCheck(): Promise<boolean> {
    if (!mayManage()) return false
    if (!(await confirmAction('确定要取消本次盘点任务吗？', { title: '确认取消' }))) return false
    const reply = await dbTransaction([cancelCheck(check.value!)])
    return reply.success ? succeed('盘点任务已取消') : refuse(reply.error)
  }

  async function completeStockCheck(): Promise<boolean> {
    await saving
    if (!mayManage()) return false
    const { length } = lines.value
    if (counted.value < length) return refuse('还有未盘点的菜品，请先完成全部盘点')
    return act({
      question: {
        text: '完成盘点后，系统将根据实际库存自动调整库存数据。确定完成盘点吗？',
        title: '确认完成盘点',
      },
      write: () => completeCheck(check.value!, lines.value, signature()),
      failure: '完成盘点失败：',
      success: `盘点完成，共调整 ${differing.value} 个菜品的库存`,
      log: logged(
        '完成盘点',
        `完成盘点任务 ${check.value!.check_no}，共 ${length} 项，差异 ${differing.value} 项`,
      ),
    })
  }

  return {
    check,
    lines,
    counted,
    differing,
    open,
    saveCheckItemCount,
    saveCheckItemRemark,
    cancelStockCheck,
    completeStockCheck,
  }
}
