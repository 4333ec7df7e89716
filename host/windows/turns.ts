/**
 * One piece of work after the other. Opening a window takes a while, and a close that overtook it
 * would leave a window that nobody reaches.
 */
export function takeTurns() {
  let last: Promise<unknown> = Promise.resolve()
  return <T>(work: () => T | Promise<T>): Promise<T> => {
    const turn = last.then(work)
    last = turn.catch(() => {})
    return turn
  }
}
