import { scanDetector } from '../../core/scanner'

/** Told of every key from the moment the checkout is called for. */
export const endsScan = scanDetector()

const none = { cash: '', enter: false }
let early = { ...none }

function keep(event: KeyboardEvent) {
  const scanned = endsScan(event)
  if (/^[\d.]$/.test(event.key)) early.cash += event.key
  else if (event.key !== 'Enter') return
  else if (scanned) early.cash = ''
  else if (!event.repeat) early.enter = true
  event.preventDefault()
  event.stopPropagation()
}

/** Until the checkout is ready, its keys have no field to go to: of 150 yuan, 50 would be left. */
export const keepEarlyKeys = () => document.addEventListener('keydown', keep, true)

export function takeEarlyKeys() {
  document.removeEventListener('keydown', keep, true)
  const taken = early
  early = { ...none }
  return taken
}
