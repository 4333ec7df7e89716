/**
 * Accidents of the hand, stopped before any page, dialog or box hears of them. What wants them
 * says so in its template: `data-scan` takes a scanner's Enter, `data-repeats` counts every tap.
 */

function swallow(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const isField = (target: Element) =>
  target.matches('textarea, input:not([type=checkbox], [type=radio])')

const takesScans = (target: Element) =>
  isField(target) && target.closest('[data-scan], .search, [type=password]') !== null

const shortestCode = 8

/** Milliseconds between two characters. Nobody types on a button, so there a slow scanner shows too. */
const longestPause = (target: Element) => (isField(target) ? 40 : 300)

/** Held keys may type and move, but not act again. */
function mayRepeat({ key, ctrlKey, altKey, metaKey }: KeyboardEvent, target: Element): boolean {
  if (ctrlKey || altKey || metaKey) return false
  if (key === 'Enter') return target.matches('textarea')
  return /^(Arrow|Page|Tab)/.test(key) || (isField(target) && !/^(Escape|F\d+)$/.test(key))
}

function stopKeys() {
  let characters = 0
  let lastAt = 0
  let enteredIn: Element | null = null

  function onDown(event: KeyboardEvent) {
    const target = event.target as Element
    if (event.repeat) return mayRepeat(event, target) || swallow(event)

    if (event.timeStamp - lastAt >= longestPause(target)) characters = 0
    lastAt = event.timeStamp
    // An input method reports "Process" for whatever it takes in.
    if (/^(.|Process)$/.test(event.key)) characters++
    else if (event.key !== 'Enter' && event.key !== 'Shift') characters = 0
    if (event.key !== 'Enter') return

    const isStray = characters >= shortestCode && !takesScans(target)
    enteredIn = isStray ? null : target
    if (!isStray) return
    swallow(event)
    target.dispatchEvent(new Event('strayscan', { bubbles: true }))
  }

  /** An Enter that opened a dialog must not confirm it by coming up there. */
  function onUp(event: KeyboardEvent) {
    if (event.key === 'Enter' && event.target !== enteredIn) swallow(event)
  }

  window.addEventListener('keydown', onDown, true)
  window.addEventListener('keyup', onUp, true)
}

const actsOnce = 'button, .el-switch, [role=menuitem]'
const pressable = `${actsOnce}, label`
const repeats = '[data-repeats], .el-pagination, .el-picker-panel'

/** Each dialog and box stands higher than what was open before it; the page lies at 0. */
const heightOf = (target: Element) =>
  Number(target.closest<HTMLElement>('.el-overlay')?.style.zIndex ?? 0)

interface Tap {
  control: Element
  once: boolean
  x: number
  y: number
  at: number
  height: number
}

/**
 * So soon and so near, a second tap was meant for what the first one pressed. It neither presses
 * what a closed dialog has uncovered, nor closes the dialog that has just opened.
 */
function missesItsAim(first: Tap, { control, x, y, at, height }: Tap): boolean {
  if (at - first.at >= 600 || Math.hypot(x - first.x, y - first.y) >= 60) return false
  if (height > first.height) return control.matches('.el-overlay > *')
  const isUncovered = height < first.height && !control.closest(`${repeats}, .el-popper`)
  return isUncovered && control.matches(pressable)
}

function stopDoubleTaps() {
  let first: Tap | undefined
  let last = { taps: 0, at: 0 }

  function onClick(event: MouseEvent) {
    const { detail, timeStamp: at, clientX: x, clientY: y } = event
    // A key or a script.
    if (detail === 0) return
    const target = event.target as Element
    const control = target.closest(pressable) ?? target
    const once = control.matches(actsOnce) && !control.closest(repeats)
    const tap = { control, once, x, y, at, height: heightOf(target) }
    if (first && missesItsAim(first, tap)) return swallow(event)

    // The browser counts up to three, and then begins again.
    const isNear = first && Math.hypot(x - first.x, y - first.y) < 20
    const drumsOn = isNear && last.taps >= 3 && at - last.at < 400
    last = { taps: drumsOn ? last.taps + 1 : detail, at }
    if (!first || last.taps === 1) return void (first = tap)

    const hasGone = !first.control.contains(document.elementFromPoint(first.x, first.y))
    if (hasGone || (first.once && control === first.control)) swallow(event)
    else first = tap
  }

  window.addEventListener('click', onClick, true)
}

/** Kept in focus, it would take the next Enter, and take the focus back when its dialog closes. */
function letGoOfButton({ detail, target }: MouseEvent) {
  const button = (target as Element).closest('button')
  if (detail > 0 && !button?.closest('.el-overlay, .el-popper')) button?.blur()
}

export function stopAccidents(): void {
  stopKeys()
  stopDoubleTaps()
  window.addEventListener('click', letGoOfButton, true)
}
