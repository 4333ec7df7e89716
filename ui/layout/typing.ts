import { isTextField, type TextField as Field } from '@/ui/core/textField'

/** The text field that has the focus, if any. */
export function focusedField(): Field | null {
  const element = document.activeElement
  return isTextField(element) ? element : null
}

/** Not in a dialog that is closed or fading away, nor under another one. */
export function isAtHand(field: Field): boolean {
  const layers = [...document.querySelectorAll<HTMLElement>('.el-overlay')]
    .filter((layer) => layer.checkVisibility())
    .sort((a, b) => Number(a.style.zIndex) - Number(b.style.zIndex))
  const top = layers.at(-1)
  const isCovered = top && !top.contains(field) && !field.closest('.el-popper')
  return field.checkVisibility() && !isCovered && !field.closest('[class*="-leave-active"]')
}

/**
 * Editing commands change the field as typing does: at the caret, within its limits, with its
 * events, and a number may stand half-typed ("12."), which setting the value would wipe.
 */
function edit(field: Field, command: 'insertText' | 'delete', text?: string) {
  if (document.activeElement !== field) field.focus()
  document.execCommand(command, false, text)
}

export const typeText = (field: Field, text: string) => edit(field, 'insertText', text)

export const deleteBackwards = (field: Field) => edit(field, 'delete')

export function clearField(field: Field) {
  field.select()
  edit(field, 'delete')
}

export function pressEnter(field: Field) {
  for (const type of ['keydown', 'keyup']) {
    field.dispatchEvent(new KeyboardEvent(type, { key: 'Enter', code: 'Enter', bubbles: true }))
  }
}
