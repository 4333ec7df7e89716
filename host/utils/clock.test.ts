/*
 * Drives `isClockInDoubt` with two faked sources of time: the wall clock, which a case can set
 * ahead or back, and the uptime, which runs on true. Each case imports `./clock` afresh, since the
 * module reads both when it loads.
 */
import { beforeEach, expect, test, vi } from 'vitest'

let passed = 0
vi.mock('node:os', async (original) => ({
  ...(await original<object>()),
  uptime: () => 100 + passed * 3600,
}))

let isClockInDoubt: () => boolean
beforeEach(async () => {
  passed = 0
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-01T12:00:00') })
  // Without this the cases would share the starting point that the first import worked out.
  vi.resetModules()
  ;({ isClockInDoubt } = await import('./clock'))
  return () => void vi.useRealTimers()
})

/** What is said after so many hours by a clock that was set so many ahead. */
function ask(hours: number, ahead: number) {
  passed = hours
  vi.setSystemTime(new Date('2026-03-01T12:00:00').getTime() + (hours + ahead) * 3_600_000)
  return isClockInDoubt()
}

test.each([
  { name: 'a night, asleep or awake', steps: [[20, 0, false]] },
  {
    name: 'a day ahead for a while, twice',
    steps: [
      [1, 24, true],
      [2, 0, false],
      [30, 24, true],
    ],
  },
  { name: 'set back', steps: [[1, -24, false]] },
  {
    name: 'wrong at the start, and put right',
    steps: [
      [1, 24, true],
      [12, 24, true],
      [14, 24, false],
      [15, 48, true],
    ],
  },
] as const)('$name', ({ steps }) => {
  // The steps of a case share one module, so their order counts.
  for (const [hours, ahead, doubted] of steps) expect(ask(hours, ahead)).toBe(doubted)
})
