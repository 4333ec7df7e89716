import { uptime } from 'node:os'

/** When the computer was started, by the clock. Sleep counts in the uptime. */
const computerStart = Date.now() - uptime() * 1000

/** What the clock would say, in milliseconds, had nobody set it since the application was started. */
export const clockAsStarted = (): number => computerStart + uptime() * 1000
