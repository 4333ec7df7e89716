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
