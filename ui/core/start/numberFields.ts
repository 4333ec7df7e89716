/** Lets number fields take the stop of a Chinese keyboard, without which "12。5" would be 125. */
export function acceptChineseStops(): void {
  const replaceStop = (event: InputEvent | CompositionEvent) => {
    const isNumber = (event.target as Element).matches('input[type=number]')
    if (!isNumber || event.data !== '。' || !event.cancelable) return
    event.preventDefault()
    document.execCommand('insertText', false, '.')
  }
  document.addEventListener('beforeinput', replaceStop, true)
  // An input method inserts the stop itself, and the field then drops it.
  document.addEventListener('compositionend', replaceStop, true)
}

const layerOf = (element: Element) => element.closest('.el-overlay, .el-popper')

const markedIn = (form: ParentNode, layer: Element | null) =>
  [...form.querySelectorAll<HTMLElement>('[data-fault] input:enabled')].find(
    (field) => layerOf(field) === layer && field.checkVisibility(),
  )

/** A marked number in sight, in the same dialog or form. */
function markedBeside(target: Element) {
  const form = layerOf(target) ?? target.closest('form')
  return form && markedIn(form, layerOf(target))
}

/** For what a page does without a form: leads to its marked number, if there is one. */
export function isHeldUp(): boolean {
  const marked = markedIn(document, null)
  marked?.focus()
  return !!marked
}

/** Turning the page would drop the marked number unseen. */
const saves =
  'button:is(.el-button--primary, .el-button--danger):not(.is-plain, .is-link), .el-pagination :is(button, li)'

/** No form saves while it holds a marked number, neither by its coloured button nor by Enter. */
export function holdMarkedForms(): void {
  const hold = (event: Event) => {
    const target = event.target as Element
    const isSaving =
      event instanceof KeyboardEvent
        ? event.key === 'Enter' && target.matches('input')
        : target.closest(saves)
    const marked = isSaving && markedBeside(target)
    if (!marked) return
    event.preventDefault()
    event.stopImmediatePropagation()
    marked.focus()
  }
  for (const type of ['click', 'keydown', 'keyup']) window.addEventListener(type, hold, true)
}
