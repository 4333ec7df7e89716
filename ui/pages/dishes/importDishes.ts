import { messageOf } from '@/common/error'
import { localNow } from '@/common/time'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction, showNotice } from '@/ui/core/dialogs'
import { addLog } from '@/ui/core/staff/operationLog'
import { tellFound, writeOnce, type Attempt } from '@/ui/core/writeOnce'
import { planImport, type ImportedDish } from '@/ui/lib/menu/dishImport'
import { watchForRow } from '@/ui/lib/read'
import { logged } from './dishActions'

const MOST_NAMED = 10

/** A passing message has room for a few rows, and a whole sheet may lack its categories. */
const named = (skipped: string[]) =>
  skipped.length > MOST_NAMED
    ? [...skipped.slice(0, MOST_NAMED), `等共 ${skipped.length} 条`]
    : skipped

/** Stays until it is closed: who imported a sheet takes its dishes for sold from now on. */
function listLeftOut(refused: string[], skipped: string[]) {
  const advice = ['', '请在「分类管理」中新增分类后，再导入分类不存在的菜品。']
  const lines = [...refused, ...skipped, ...(skipped.length ? advice : [])]
  if (lines.length) void showNotice(lines.join('\n'), '以下数据未导入', '知道了')
}

const logCounts = (imported: number, failed: number) =>
  logged('批量导入', `导入菜品，成功 ${imported} 条，失败 ${failed} 条`)

/** `refused` says which rows of the sheet are not among the dishes. */
export async function runDishImport(
  attempt: Attempt,
  dishes: ImportedDish[],
  refused: string[] = [],
): Promise<boolean> {
  if (!dishes.length) return refuse('没有可导入的数据')
  const now = localNow()
  const plan = await planImport(dbQuery, dishes, now).catch((error) =>
    failWithError('导入失败：', error),
  )
  if (!plan) return false
  const { statements, skipped, known } = plan
  if (!statements.length) {
    listLeftOut(refused, skipped)
    return fail('导入失败：', named(skipped).join('；'))
  }
  const question = `${statements.length} 条数据中有 ${known} 条的菜品已经存在（分类和名称相同），导入后会重复。仍要全部导入吗？`
  if (known && !(await confirmAction(question, { title: '重名提示', confirm: '仍要导入' }))) {
    return false
  }

  const watch = () => watchForRow(dbQuery, 'dishes', { sql: '+created_at = ?', params: [now] })
  try {
    if ((await writeOnce({ statements, watch }, attempt)) === 'found') return tellFound()
  } catch (error) {
    void addLog(logCounts(0, dishes.length))
    const reasons = [...named(skipped), `事务执行失败：${messageOf(error) || '未知错误'}`]
    return fail('导入失败：', reasons.join('；'))
  }
  listLeftOut(refused, skipped)
  return succeed(
    `导入成功 ${statements.length} 条${skipped.length ? `，跳过 ${skipped.length} 条` : ''}`,
    logCounts(statements.length, skipped.length),
  )
}
