/** In milliseconds between two keys. */
const fastestHand = 40
const shortestCode = 8

let inARow = 0
let lastAt = 0
function count({ timeStamp }: KeyboardEvent) {
  inARow = timeStamp - lastAt < fastestHand ? inARow + 1 : 0
  lastAt = timeStamp
}
window.addEventListener('keydown', count, true)

/** Whether a scanner wrote what came before the key that is being handled. */
export const endsScan = (): boolean => inARow >= shortestCode
