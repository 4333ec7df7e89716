import { endsScan } from '@/ui/core/scanner'

const none = { cash: '', enter: false }
let early = { ...none }

function keep(event: KeyboardEvent) {
  if (/^[\d.]$/.test(event.key)) early.cash += event.key
  else if (event.key !== 'Enter') return
  else if (endsScan()) early.cash = ''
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
