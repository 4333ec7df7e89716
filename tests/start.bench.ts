/*
 * Compares how long the application and an empty page in the same browser take from launch to a
 * usable page. Both begin on copies of a store that has been started and stopped once, so neither
 * pays for the first setup. Ending a browser or host is not awaited inside the measured part; the
 * endings are collected, and the folder is removed after them.
 */
import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import puppeteer from 'puppeteer-core'
import { afterAll, bench, describe } from 'vitest'
import { findBrowser } from '@/shell/browserPath.js'
import { eventually, startApplication, startHost } from '@/testing/browser/application'

const TIMES = 8
/**
 * With a time of 0 the iterations alone decide: one warm-up and 8 measured starts for each bench,
 * so the two use up 2 * 9 = 18 copies.
 */
const options = { time: 0, iterations: TIMES, warmupTime: 0, warmupIterations: 1 }

const folder = mkdtempSync(join(tmpdir(), 'mensaro-start-'))
const used = join(folder, 'used')
await startApplication({ dataDir: used }).then(({ stop }) => stop())

/** Each start gets a copy of the used store, since the one before may still be closing. */
const stores = Array.from({ length: 2 * (TIMES + 1) }, (_, index) => {
  const copy = join(folder, String(index))
  cpSync(used, copy, { recursive: true })
  return copy
})
const endings: Promise<unknown>[] = []
afterAll(async () => {
  await Promise.all(endings)
  rmSync(folder, { recursive: true, force: true })
})

describe('from the start of a process to its page (goal: within twice the empty page)', () => {
  bench(
    'an empty page in the same browser',
    async () => {
      const browser = await puppeteer.launch({
        executablePath: findBrowser(),
        userDataDir: join(stores.pop()!, 'browser'),
        pipe: true,
        args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
      })
      const [page] = await browser.pages()
      await page.goto('data:text/html,<input>')
      await page.waitForSelector('input')
      endings.push(browser.close())
    },
    options,
  )
  bench(
    'the application, ready to sign in',
    async () => {
      const { host, output, exited } = startHost({
        dataDir: stores.pop(),
        env: { MENSARO_DEBUG: 'true' },
      })
      // Readiness is read from the host's output, which is started with MENSARO_DEBUG for this.
      await eventually(() => output().includes('Window ready to show'))
      host.kill()
      endings.push(exited)
    },
    options,
  )
})
