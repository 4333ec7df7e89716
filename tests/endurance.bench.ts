/*
 * Puts a busy application through 500 sales and some 200 changes of page, and compares the memory
 * held early with that held late. Sales are clicked inside the page, and before each reading the
 * page is brought to rest on /about and its garbage collected. The early reading follows 50 sales
 * and a visit to each route, so that what loads once counts in both. The number of orders is
 * asserted; memory and leftovers are printed beside their goals.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { expect } from 'vitest'
import { WebSocket } from 'ws'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { startPageTour } from '@/testing/browser/pageTour'
import { staffPassword, trySignIn } from '@/testing/browser/staff'

/**
 * Port 0 lets the system pick a free one for the inspector; hostMemory finds its address in the
 * output and calls the gc() that --expose-gc provides.
 */
const { browser, page, output, query, tell, measure } = await startBusyApplication({
  NODE_OPTIONS: '--inspect=127.0.0.1:0 --expose-gc',
})
const { routes, session, loadAllCode, visit, alive, aliveSince } = await startPageTour(page)
await trySignIn(page, 'manager', staffPassword)
await page.waitForSelector('nav')
// Animations run a hundred times faster: one of 300 ms takes 3.
await session.send('Animation.setPlaybackRate', { playbackRate: 100 })

/** All in the page: an element that the driver has once held is never collected. */
async function sell(sales: number) {
  await visit('/cashier')
  await page.evaluate(async (sales) => {
    async function shown(selector: string, text = '') {
      for (const began = Date.now(); Date.now() - began < 30_000;) {
        const found = [...document.querySelectorAll<HTMLElement>(selector)].find(
          (each) => each.textContent.includes(text) && each.checkVisibility(),
        )
        if (found) return found
        await new Promise(requestAnimationFrame)
      }
      throw new Error(`No ${selector} ${text} in: ${document.body.innerText.slice(-500)}`)
    }
    for (let sale = 0; sale < sales; sale++) {
      await shown('.card')
      // The lines of the last sale must be gone, or they would meet the wait for a third line
      // below at once.
      while (document.querySelector('.line')) await new Promise(requestAnimationFrame)
      const cards = document.querySelectorAll<HTMLElement>('.card')
      // Moves on by one dish per sale and wraps at 12: sale 11 clicks cards 11, 0 and 1. The page
      // must hold at least 12 cards.
      for (const dish of [0, 1, 2]) cards[(sale + dish) % 12].click()
      await shown('.line:nth-child(3)')
      document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'F10', bubbles: true }))
      ;(await shown('.el-dialog button:enabled', '确认结账')).click()
      const decline = await shown('.el-message-box button', '不打印')
      decline.click()
      // A box that is still closing would offer its old button to the next sale.
      while (decline.isConnected) await new Promise(requestAnimationFrame)
    }
  }, sales)
}

async function hostMemory(): Promise<NodeJS.MemoryUsage> {
  const inspector = new WebSocket(/ws:\S+/.exec(output())![0])
  await once(inspector, 'open')
  // The comma operator runs both collections and yields the memory figures alone; returnByValue
  // sends them as JSON instead of a handle.
  const params = { expression: 'gc(), gc(), process.memoryUsage()', returnByValue: true }
  inspector.send(JSON.stringify({ id: 1, method: 'Runtime.evaluate', params }))
  const [answer] = await once(inspector, 'message')
  inspector.close()
  return JSON.parse(answer).result.result.value
}

/** Of the browser's processes for pages, the main window's is the largest. */
async function pageProcessSize(): Promise<number> {
  const system = await browser.target().createCDPSession()
  const { processInfo } = await system.send('SystemInfo.getProcessInfo')
  const ids = processInfo.filter(({ type }) => type === 'renderer').map(({ id }) => id)
  const sizes = execFileSync('ps', ['-o', 'rss=', '-p', ids.join()], { encoding: 'utf8' })
  // ps counts in kibibytes. The empty text after its last line break becomes 0, which never wins.
  return Math.max(...sizes.split('\n').map(Number)) * 1024
}

/** The browser compiles what runs often, once and for all, and keeps that on the page's heap. */
async function compiledCode(): Promise<number> {
  let text = ''
  session.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => void (text += chunk))
  await session.send('HeapProfiler.takeHeapSnapshot')
  // Otherwise the next snapshot would also be appended to the text of this call.
  session.removeAllListeners('HeapProfiler.addHeapSnapshotChunk')
  const { nodes, snapshot } = JSON.parse(text)
  const { node_fields: fields, node_types: types } = snapshot.meta
  let bytes = 0
  // The nodes lie in one flat array of numbers, fields.length of them to a node. The first is the
  // type, an index into the names in types[0].
  for (let at = 0; at < nodes.length; at += fields.length) {
    if (types[0][nodes[at]] === 'code') bytes += nodes[at + fields.indexOf('self_size')]
  }
  return bytes
}

const megabytes = (bytes: number) => Math.round(bytes / 1e5) / 10

async function held() {
  await visit('/about')
  await page.waitForFunction(() => !document.querySelector('.el-message'))
  // The second takes what only the finalizers of the first have let go.
  await session.send('HeapProfiler.collectGarbage')
  await session.send('HeapProfiler.collectGarbage')
  const heap = await session.send('Runtime.getHeapUsage')
  const whole = heap.usedSize + heap.embedderHeapUsedSize + heap.backingStorageSize
  const { nodes, jsEventListeners } = await session.send('Memory.getDOMCounters')
  const host = await hostMemory()
  // Evaluated from top to bottom, so the process is sized before the heap snapshot, which takes
  // memory there too.
  return {
    'host, MB of heap and buffers': megabytes(host.heapUsed + host.external),
    'host, MB of the whole process': megabytes(host.rss),
    'page, MB of the whole process': megabytes(await pageProcessSize()),
    'page, MB of objects and document': megabytes(whole - (await compiledCode())),
    'page, MB of those and the compiled code': megabytes(whole),
    'page, nodes': nodes,
    'page, listeners': jsEventListeners,
  }
}

const countOrders = async () =>
  (await query<{ orders: number }>('SELECT COUNT(*) AS orders FROM orders'))[0].orders

measure(
  '500 sales and 200 changes of page (goal: a fifth more memory at most, nothing left alive)',
  {
    rounds: 1,
    async act() {
      const orders = await countOrders()
      await loadAllCode()
      await visit('/about')
      const before = await alive()

      await sell(50)
      for (const route of routes) await visit(route)
      const early = await held()
      for (let change = 0; change < 180; change++) {
        // Holds for changes 0, 20 and so on to 160: nine times 50 sales, which with the first 50
        // make the 500 asserted below.
        if (change % 20 === 0) await sell(50)
        await visit(routes[change % routes.length])
      }
      const late = await held()

      expect(await countOrders()).toBe(orders + 500)
      for (const name of Object.keys(early) as (keyof typeof early)[]) {
        // 40 early and 46 late give 15.
        const more = Math.round((late[name] / early[name] - 1) * 100)
        tell(`${name}: ${early[name]}, then ${late[name]}: ${more} % more (goal: 20 at most)`)
      }
      const left = await aliveSince(before)
      tell(`timers, observers and listeners left alive: ${left.join('\n') || 'none'} (goal: none)`)
    },
  },
)
