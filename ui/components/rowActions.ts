import type { ButtonProps } from 'element-plus'

/** One action on a table row. */
export interface RowAction {
  key: string
  label: string
  type?: ButtonProps['type']
  disabled?: boolean
  hidden?: boolean
  /** Stands in the row before those that are not primary. */
  primary?: boolean
  /** Has a line above it in the menu. */
  divided?: boolean
}

/** Which actions stand in the row as buttons, and which under "更多". */
export function arrangeActions(actions: RowAction[], primaryCount: number) {
  const visible = actions.filter(({ hidden }) => !hidden)
  const primary = visible.filter((action) => action.primary)
  const buttons = (primary.length ? primary : visible).slice(0, primaryCount)
  const keys = new Set(buttons.map(({ key }) => key))
  return { buttons, menu: visible.filter(({ key }) => !keys.has(key)) }
}
