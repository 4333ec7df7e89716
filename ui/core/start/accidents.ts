import { nextTick, onScopeDispose } from 'vue'
import { takesText, type TextField } from '@/ui/core/textField'

/**
 * Accidents of the hand, stopped before any page, dialog or box hears of them. What wants them
 * says so in its template: `data-scan` takes a scanner's Enter, `data-repeats` counts every tap.
 */

function swallow(event: Event) {
  event.preventDefault()
  event.stopImmediatePropagation()
}

const takesScans = (target: Element) =>
  takesText(target) && target.closest('[data-scan], .search, [type=password]') !== null

const shortestCode = 8

/** Milliseconds. Nobody does two things so close to each other. */
const breath = 300

/** Between two characters. Nobody types on a button, so there a slow scanner shows too. */
const longestPause = (target: Element) => (takesText(target) ? 70 : breath)

/** Held keys may type and move, but not act again. */
function mayRepeat({ key, ctrlKey, altKey, metaKey }: KeyboardEvent, target: Element): boolean {
  if (ctrlKey || altKey || metaKey) return false
  if (key === 'Enter') return target.matches('textarea')
  return /^(Arrow|Page|Tab)/.test(key) || (takesText(target) && !/^(Escape|F\d+)$/.test(key))
}

const listeners: (() => void)[] = []

/** Of the components that stand, the last one to ask hears of a scan that no field has taken. */
export function onStrayScan(listener: () => void): void {
  listeners.push(listener)
  onScopeDispose(() => listeners.splice(listeners.indexOf(listener), 1))
}

/** Puts back what was typed in one breath, once that turns out to be a scan. */
let changes: (() => void)[] = []

/** For what a character sets off beside its field. */
export const undoIfScanned = (undo: () => void): void => void changes.push(undo)

/** A text may want the code, such as a printer's number; a figure never does, nor does a checkout. */
const mayKeepScan = (field: TextField) =>
  !listeners.length && !field.matches('[type=number], [inputmode=decimal]')

function restore(field: TextField) {
  const { value, selectionStart, selectionEnd } = field
  return () => {
    field.value = value
    field.dispatchEvent(new Event('input', { bubbles: true }))
    // A number has no such range.
    if (selectionStart === null) field.select()
    else field.setSelectionRange(selectionStart, selectionEnd)
  }
}

function stopKeys() {
  let characters = 0
  let typedIn: Element | null = null
  let lastAt = 0
  let enteredIn: Element | null = null

  function onDown(event: KeyboardEvent) {
    const target = event.target as Element
    if (event.repeat) return mayRepeat(event, target) || swallow(event)

    const pause = event.timeStamp - lastAt
    lastAt = event.timeStamp
    if (pause >= longestPause(target)) characters = 0
    if (pause >= breath) {
      changes = []
      typedIn = null
    }
    if (target !== typedIn && takesText(target) && !mayKeepScan(target))
      changes.push(restore(target))
    typedIn = target

    // An input method reports "Process" for whatever it takes in.
    if (/^(.|Process)$/.test(event.key)) characters++
    else if (event.key !== 'Enter' && event.key !== 'Shift') characters = 0
    if (event.key !== 'Enter') return

    const isStray = characters >= shortestCode && !takesScans(target)
    enteredIn = isStray ? null : target
    if (!isStray) return
    swallow(event)
    for (const undo of changes.splice(0).reverse()) undo()
    listeners.at(-1)?.()
  }

  /** An Enter that opened a dialog must not confirm it by coming up there. */
  function onUp(event: KeyboardEvent) {
    if (event.key === 'Enter' && event.target !== enteredIn) swallow(event)
  }

  window.addEventListener('keydown', onDown, true)
  window.addEventListener('keyup', onUp, true)
}

const actsOnce = 'button, .el-switch, [role=menuitem]'
const pressable = `${actsOnce}, label, [role=button]`
const repeats = '[data-repeats], .el-pagination, .el-picker-panel'

/** Each dialog and box stands higher than what was open before it; the page lies at 0. */
const heightOf = (target: Element) =>
  Number(target.closest<HTMLElement>('.el-overlay')?.style.zIndex ?? 0)

/** Milliseconds in which a finger can't be stopped any more. */
const reaction = 600

/** Lists that drop down and the keyboard on the screen lie above every dialog. */
const neverCovered = '.el-popper, .keyboard'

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
  if (at - first.at >= reaction || Math.hypot(x - first.x, y - first.y) >= 60) return false
  if (height > first.height) return control.matches('.el-overlay > *')
  const isUncovered = height < first.height && !control.closest(neverCovered)
  return isUncovered && control.matches(pressable)
}

/** The controls that the last moves have displaced, with their places before. */
let moves: { at: number; places: Map<Element, DOMRect> }[] = []

/** Called before something that comes or goes by itself changes what lies on the page. */
export async function noteMove(): Promise<void> {
  const now = performance.now()
  const controls = [...document.querySelectorAll(pressable)].filter((each) =>
    each.checkVisibility(),
  )
  const places = new Map(controls.map((control) => [control, control.getBoundingClientRect()]))
  moves = [...moves.filter(({ at }) => now - at < reaction), { at: now, places }]
  await nextTick()
  // A list that keeps its current line in sight follows only once the page is drawn.
  await new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn)))
  // What the user's next act moves is where the user expects it.
  for (const [control, { x, y }] of places) {
    const place = control.getBoundingClientRect()
    if (place.x === x && place.y === y) places.delete(control)
  }
}

/** The finger was on its way to what stood there before. */
const hasMovedUnder = ({ control, x, y, at }: Tap): boolean =>
  moves.some((move) => {
    const place = at - move.at < reaction && move.places.get(control)
    return !!place && (x < place.left || x > place.right || y < place.top || y > place.bottom)
  })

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
    if (hasMovedUnder(tap) || (first && missesItsAim(first, tap))) return swallow(event)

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
