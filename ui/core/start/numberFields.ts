const numbers = '.el-input-number input, .time-field input'

/**
 * Who taps a number or a time means to type another, also when its dialog has put the focus there;
 * a second tap places the cursor.
 */
export function selectOnFocus(): void {
  let untouched: EventTarget | null = null
  document.addEventListener('focusin', ({ target }) => {
    const field = target as HTMLInputElement
    // An amount of cash may get the focus when its first digit is typed, so only a tap selects it.
    untouched = field.matches(`${numbers}, input[inputmode=decimal]`) ? field : null
    if (field.matches(numbers)) field.select()
  })
  document.addEventListener('input', () => (untouched = null), true)
  const selectTapped = (event: Event) => {
    if (event.target === untouched) {
      // Else the browser places the cursor after this event.
      event.preventDefault()
      ;(event.target as HTMLInputElement).select()
    }
    untouched = null
  }
  document.addEventListener('mouseup', selectTapped, true)
}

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
