/**
 * Runs in every page before its own scripts. A till is not a browser: the browser's own keys, menus
 * and drops do nothing, while the page still hears of every key.
 */

const EDITING_KEYS = new Set('acvxyz')

function isBrowserKey(event: KeyboardEvent): boolean {
  const { key, altKey, ctrlKey, metaKey } = event
  if (/^F\d+$/.test(key)) return !altKey
  if (key.startsWith('Browser')) return true
  if (altKey && !ctrlKey) return ['ArrowLeft', 'ArrowRight', 'Home'].includes(key)
  if (!(ctrlKey || metaKey) || altKey) return false
  return key.length === 1 && !EDITING_KEYS.has(key.toLowerCase())
}

const prevent = (event: Event) => event.preventDefault()

addEventListener('keydown', (event) => isBrowserKey(event) && prevent(event), { capture: true })
addEventListener('contextmenu', prevent, { capture: true })

const BACK = 3
for (const type of ['mousedown', 'mouseup', 'auxclick'] as const)
  addEventListener(type, (event) => event.button >= BACK && prevent(event), { capture: true })

addEventListener('wheel', (event) => event.ctrlKey && prevent(event), {
  capture: true,
  passive: false,
})

// A drop area has prevented the default itself by the time the event arrives here.
addEventListener('dragover', (event) => {
  if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return
  if (event.target instanceof HTMLInputElement && event.target.type === 'file') return
  event.dataTransfer.dropEffect = 'none'
  prevent(event)
})
