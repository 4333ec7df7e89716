import { uptime } from 'node:os'

const HOUR = 3_600_000
/** In seconds. After that no bill from before is a guest's who still sits there. */
const DOUBT_LASTS = 12 * 3600

/** By the clock. Sleep counts in the uptime, so this moves only when the clock is set. */
const computerStart = () => Date.now() - uptime() * 1000

let trusted = computerStart()
let doubtedSince: number | undefined

/** Whether the clock has been set ahead since the application was started. */
export function isClockInDoubt(): boolean {
  if (computerStart() - trusted > HOUR) {
    doubtedSince ??= uptime()
    if (uptime() - doubtedSince < DOUBT_LASTS) return true
    // It was put right, and had been wrong at the start.
    trusted = computerStart()
  }
  doubtedSince = undefined
  return false
}
