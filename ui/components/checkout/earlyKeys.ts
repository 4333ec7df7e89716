const none = { cash: '', enter: false }
let early = { ...none }

function keep(event: KeyboardEvent) {
  if (/^[\d.]$/.test(event.key)) early.cash += event.key
  else if (event.key === 'Enter') early.enter = true
  else return
  event.preventDefault()
  event.stopPropagation()
}

const forgetScan = () => (early.cash = '')

/** Until the checkout is ready, its keys have no field to go to: of 150 yuan, 50 would be left. */
export function keepEarlyKeys() {
  document.addEventListener('keydown', keep, true)
  document.addEventListener('strayscan', forgetScan)
}

export function takeEarlyKeys() {
  document.removeEventListener('keydown', keep, true)
  document.removeEventListener('strayscan', forgetScan)
  const taken = early
  early = { ...none }
  return taken
}
