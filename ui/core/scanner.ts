/** In milliseconds between two keys. */
const fastestHand = 40
const shortestCode = 8

/** Tells of each key in turn whether a scanner wrote what came before it. */
export function scanDetector(): (key: KeyboardEvent) => boolean {
  let inARow = 0
  let lastAt = 0
  return ({ timeStamp }) => {
    inARow = timeStamp - lastAt < fastestHand ? inARow + 1 : 0
    lastAt = timeStamp
    return inARow >= shortestCode
  }
}
