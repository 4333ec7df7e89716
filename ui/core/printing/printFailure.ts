import { fail } from '@/ui/core/actions'
import { showNotice } from '@/ui/core/dialogs'

/** Advice of several lines stays in a box until it has been read. */
export function failToPrint(failure: string, reason = '未知错误', title = '打印失败'): false {
  if (reason.length <= 100 && !reason.includes('\n')) return fail(failure, reason)
  void showNotice(reason, title, '知道了', 'error')
  return false
}
