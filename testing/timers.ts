import { vi } from 'vitest'

/** Stops time-outs and intervals, while the clock and the network go on. */
export const fakeTimersOnly = () =>
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'setTimeout', 'clearTimeout'] })

/** Waits for the network without moving faked timers, as `vi.waitFor` would. */
export async function until(happened: () => unknown): Promise<void> {
  const deadline = Date.now() + 30_000
  while (!happened()) {
    if (Date.now() > deadline) throw new Error(`Waited in vain for ${happened}`)
    await new Promise(setImmediate)
  }
}
