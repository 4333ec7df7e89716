import { ElMessageBox } from 'element-plus'
import { nextTick, type VNode } from 'vue'

export interface QuestionOptions {
  title?: string
  confirm?: string
  cancel?: string
  type?: 'warning' | 'info' | 'error' | 'success'
  /** Shows the confirming button as a step that can't be taken back. */
  danger?: boolean
  /** Turned off where no Enter must confirm what only a person can know. */
  autofocus?: boolean
}

/**
 * Asks before a step and answers whether it was confirmed. A text may have several lines and is
 * never read as HTML, since it can hold names from outside.
 */
export async function confirmAction(
  message: string | VNode,
  {
    title = '提示',
    confirm = '确定',
    cancel = '取消',
    type = 'warning',
    danger = false,
    autofocus = true,
  }: QuestionOptions = {},
): Promise<boolean> {
  try {
    await ElMessageBox.confirm(message, title, {
      confirmButtonText: confirm,
      confirmButtonType: danger ? 'danger' : 'primary',
      cancelButtonText: cancel,
      type,
      autofocus,
    })
    return true
  } catch {
    return false
  }
}

/** Tells something that has to be read, as plain text of several lines. */
export async function showNotice(
  message: string,
  title: string,
  confirm: string,
  type: QuestionOptions['type'] = 'warning',
): Promise<void> {
  const options = { type, confirmButtonText: confirm }
  await ElMessageBox.alert(message, title, options).catch(() => {})
}

/** The dialogs and questions that stand before the page; one that fades away has been answered. */
export const openLayers = (): Element[] =>
  [...document.querySelectorAll('.el-overlay:not([class*="-leave-active"])')].filter((layer) =>
    layer.checkVisibility(),
  )

/** Marks the page under a dialog: a selector that looks for one slows each change of the page. */
export function markCoveredPage(): void {
  const mark = async () => {
    await nextTick()
    document.body.classList.toggle('covered', openLayers().length > 0)
  }
  for (const change of ['trapped', 'released']) {
    document.addEventListener(`focus-trap.focus-after-${change}`, mark, true)
  }
}

/**
 * Lets every dialog open with the cursor in the field, or on the button, that its template marks
 * with `autofocus`; the browser itself heeds that mark only once in a page's life.
 */
export function focusMarkedFields(): void {
  const focusMarked = (event: Event) => {
    const marked = (event.target as Element).querySelector<HTMLElement>('[autofocus]')
    const field = marked?.querySelector('input') ?? marked
    if (!field) return
    event.preventDefault()
    field.focus()
    // A dialog that fills itself has yet to draw its values, and typing would append to them.
    if (field instanceof HTMLInputElement) void nextTick(() => field.select())
  }
  document.addEventListener('focus-trap.focus-after-trapped', focusMarked, true)
}
