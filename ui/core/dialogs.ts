import { ElMessageBox } from 'element-plus'

/**
 * Asks before a step and answers whether it was confirmed. The message is plain text and may have
 * several lines, since it can hold names from outside.
 */
export async function confirmAction(
  message: string,
  {
    title = '提示',
    confirm = '确定',
    cancel = '取消',
    type = 'warning' as 'warning' | 'info' | 'error' | 'success',
    /** Turned off where a scanner's Enter must not confirm what only a person can know. */
    autofocus = true,
  } = {},
): Promise<boolean> {
  try {
    await ElMessageBox.confirm(message, title, {
      confirmButtonText: confirm,
      cancelButtonText: cancel,
      type,
      autofocus,
    })
    return true
  } catch {
    return false
  }
}
