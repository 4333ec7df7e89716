/**
 * Runs in every page before its own scripts. A till is not a browser: the browser's own keys, menus
 * and drops do nothing, while the page still hears of every key.
 */

const EDITING_KEYS = 'acvxyz'
const EDITING_KEYS_WITH_SHIFT = 'vz'

function isBrowserKey(event: KeyboardEvent): boolean {
  const { key, altKey, ctrlKey, metaKey, shiftKey } = event
  if (/^F\d+$/.test(key)) return !altKey
  if (key.startsWith('Browser')) return true
  // The browser's task manager, which could end the till's page.
  if (key === 'Escape') return shiftKey
  if (altKey && !ctrlKey) return ['ArrowLeft', 'ArrowRight', 'Home'].includes(key)
  if (!(ctrlKey || metaKey) || altKey) return false
  const editing = shiftKey ? EDITING_KEYS_WITH_SHIFT : EDITING_KEYS
  return key.length === 1 && !editing.includes(key.toLowerCase())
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

// The host refuses other servers' pages; this also stops those that need no server.
if (window === top)
  navigation.addEventListener('navigate', (event) => {
    const isOurs = event.destination.url.startsWith(`${origin}/`)
    if (!isOurs && event.downloadRequest === null) prevent(event)
  })
