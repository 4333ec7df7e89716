import { readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { afterAll, bench } from 'vitest'
import { messageOf } from '@/common/error'
import { copyBusyStore } from '@/testing/busyStore'
import { startApplication } from './application'
import { onScreen } from './screen'
import { staffPassword, trySignIn } from './staff'

const MOST_HELD = 50

interface Hold {
  ms: number
  sql: string
}

function describeHold({ ms, sql }: Hold): string {
  if (!sql) return 'longest statement under 1 ms'
  const verdict = ms > MOST_HELD ? `, OVER ${MOST_HELD} ms` : ''
  return `longest statement ${ms.toFixed(0)} ms${verdict}: ${sql.trim().replace(/\s+/g, ' ').slice(0, 90)}`
}

interface Measurement {
  /** Leads to where the user stands before each round; not timed. */
  before?: () => Promise<unknown>
  /** One click, key or change of route. Without `until` any work, timed as a whole. */
  act: () => Promise<unknown>
  /** What the screen shows afterwards, and not before: a selector in sight, or a test in the page. */
  until?: string | (() => unknown)
  rounds?: number
}

/** Timed inside the page, from the input to the painted frame: driving a browser takes time too. */
async function timeOnScreen(page: Page, act: Measurement['act'], until: string | (() => unknown)) {
  const test = await page.evaluateHandle(
    typeof until === 'string'
      ? `() => [...document.querySelectorAll(${JSON.stringify(until)})].some((each) => each.checkVisibility())`
      : `(${until})`,
  )
  const watch = await page.evaluateHandle((test) => {
    const shown = test as () => unknown
    if (shown()) throw new Error(`On screen before the act: ${shown}`)
    const input = new Promise<Event>((resolve) => {
      for (const type of ['pointerdown', 'keydown', 'popstate']) {
        addEventListener(type, resolve, { capture: true, once: true })
      }
    })
    const taken = input.then(async ({ timeStamp }) => {
      do await new Promise(requestAnimationFrame)
      while (!shown() && performance.now() - timeStamp < 30_000)
      if (!shown()) throw new Error(`Never on screen: ${shown}`)
      await new Promise((painted) => setTimeout(painted))
      return performance.now() - timeStamp
    })
    return { taken }
  }, test)
  await act()
  return watch.evaluate(({ taken }) => taken)
}

async function timeWhole(act: Measurement['act']) {
  const began = performance.now()
  await act()
  return performance.now() - began
}

/**
 * For the top of a benchmark file: the whole application on a copy of the busy store, with the
 * manager signed in; both go when the file ends. `tests/busyStore.bench.ts` shows its use.
 */
export async function startBusyApplication(env: Record<string, string> = {}) {
  const dataDir = await copyBusyStore()
  const clock = new URL('statementClock.js', import.meta.url)
  const application = await startApplication({
    dataDir,
    env: { ...env, NODE_OPTIONS: `--import ${clock} ${env.NODE_OPTIONS ?? ''}` },
  })
  const { page } = application
  const notes = join(dataDir, 'statements.jsonl')
  const report: string[] = []
  afterAll(async () => {
    await application.stop()
    rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 })
    process.stdout.write(`\n${report.join('\n')}\n`)
  })
  await page.setViewport({ width: 1366, height: 768 })
  await trySignIn(page, 'manager', staffPassword)
  await page.waitForSelector('nav')

  /** The statement or transaction that held the host longest during `work`, if for 1 ms or more. */
  async function longestStatement(work: () => Promise<unknown>) {
    writeFileSync(notes, '')
    await work()
    // The host answers in order, so what was asked before has now been noted.
    await page.evaluate(() => window.mensaro.getVersion())
    return readFileSync(notes, 'utf8')
      .split('\n')
      .filter(Boolean)
      .map((line) => JSON.parse(line) as Hold)
      .reduce((longest, each) => (each.ms > longest.ms ? each : longest), { ms: 0, sql: '' })
  }

  /** A benchmark of the time from the act to the screen, with the longest statement on the way. */
  function measure(name: string, { before, act, until, rounds = 5 }: Measurement): void {
    let elapsed = 0
    let longest = { ms: 0, sql: '' }
    let left = rounds
    async function round() {
      await before?.()
      const held = await longestStatement(async () => {
        elapsed += await (until ? timeOnScreen(page, act, until) : timeWhole(act))
      })
      if (held.ms > longest.ms) longest = held
      if (--left === 0) report.push(name, `  ${describeHold(longest)}`)
    }
    // Vitest tells only the first failure of a group.
    const toldRound = async () => {
      await round().catch((error: unknown) => {
        report.push(name, `  FAILED: ${messageOf(error)}`)
        throw error
      })
    }
    // No warming up: the user's first click counts too.
    const turns = { iterations: rounds, time: 0, warmupIterations: 0, warmupTime: 0 }
    bench(name, toldRound, { ...turns, now: () => elapsed })
  }

  /** A figure of the benchmark's own, printed with the others at the end. */
  const tell = (line: string) => void report.push(line)

  return { ...application, ...onScreen(() => page), longestStatement, measure, tell }
}
