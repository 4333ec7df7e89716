import { undoIfScanned } from '@/ui/core/start/accidents'

const none = { cash: '', enter: false }
let early = { ...none }

function keep(event: KeyboardEvent) {
  if (/^[\d.]$/.test(event.key)) {
    early.cash += event.key
    undoIfScanned(() => (early.cash = ''))
  } else if (event.key === 'Enter') early.enter = true
  else return
  event.preventDefault()
  event.stopPropagation()
}

/** Until the checkout is ready, its keys have no field to go to: of 150 yuan, 50 would be left. */
export function keepEarlyKeys() {
  document.addEventListener('keydown', keep, true)
}

export function takeEarlyKeys() {
  document.removeEventListener('keydown', keep, true)
  const taken = early
  early = { ...none }
  return taken
}
