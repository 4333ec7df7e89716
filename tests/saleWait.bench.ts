/*
 * Measures how long a sale waits for the host's answer while the page keeps redrawing a year's
 * report and sync cycles keep pushing and pulling. The page only lends the address of its socket;
 * a worker opens a second one and sends the encoded sales through it, one after another. Reports
 * and cycles repeat for as long as the sales last, and every answer is checked before the waits
 * are sorted and told.
 */
import { loadavg } from 'node:os'
import { afterAll, expect } from 'vitest'
import { encode } from '@/host/bridge/wire'
import { DIRTY } from '@/host/db/syncMarks'
import { startBusyApplication } from '@/testing/browser/busyApplication'
import { startFakeHeadOffice } from '@/testing/fakes/headOffice'
import { memberSale } from '@/testing/memberSale'
import type { Dish } from '@/ui/lib/menu/dishes'

const SALES = 600
/** Enough for every cycle to send as many as it may. */
const WAITING_ORDERS = 30_000

const { page, query, run, goTo, press, measure, tell } = await startBusyApplication()
const office = await startFakeHeadOffice()
afterAll(() => office.close())

/** From a thread of its own, or the report's drawing would be taken for the host's slowness. */
function sellBesideThePage(messages: string[]) {
  // Reaches the worker as source text, so it can use nothing from this module; what it needs
  // arrives by postMessage.
  function seller() {
    onmessage = async ({ data: { url, protocol, messages } }) => {
      const socket = new WebSocket(url, protocol)
      await new Promise((opened) => (socket.onopen = opened))
      const sales = []
      for (const message of messages) {
        // The pause of up to 100 ms comes before the clock starts, so it spreads the sales without
        // counting as a wait.
        await new Promise((resolve) => setTimeout(resolve, Math.random() * 100))
        const began = performance.now()
        socket.send(message)
        const answer = await new Promise((resolve) => {
          // Binary frames have no startsWith and are passed over. All messages carry the same
          // leading 1, so the next may go out only after this answer.
          socket.onmessage = ({ data }) => data.startsWith?.('[1,') && resolve(JSON.parse(data)[2])
        })
        sales.push({ answer, ms: performance.now() - began })
      }
      postMessage(sales)
    }
  }
  return page.evaluate(
    async (script, messages) => {
      const { send } = WebSocket.prototype
      const { url, protocol } = await new Promise<WebSocket>((resolve) => {
        // The page's next send gives away its socket. Until something is sent this stays pending,
        // so the selling relies on the work that runs beside it.
        WebSocket.prototype.send = function (data) {
          resolve(this)
          send.call(this, data)
        }
      })
      const worker = new Worker(URL.createObjectURL(new Blob([script])))
      worker.postMessage({ url, protocol, messages })
      return new Promise<{ answer: unknown; ms: number }[]>((resolve) => {
        worker.onmessage = ({ data }) => resolve(data)
      })
    },
    `(${seller})()`,
    messages,
  )
}

async function reportOnTheYear() {
  await page.evaluate(async () => {
    const reading = () => document.querySelector('main .el-loading-mask')?.checkVisibility()
    const buttons = [...document.querySelectorAll<HTMLElement>('main button')]
    buttons.find((each) => each.innerText.trim() === '刷新')!.click()
    // One frame passes before the first look, so that the click can put the mask up; no mask at
    // all counts as finished.
    do await new Promise(requestAnimationFrame)
    while (reading())
  })
}

/** A cycle of the timer's may be pushing; then this push is skipped. */
async function syncCycle() {
  const [push, pull] = await page.evaluate(async () => [
    await window.mensaro.sync.push(),
    await window.mensaro.sync.pull(),
  ])
  if (!('skipped' in push)) expect(push).toMatchObject({ success: true })
  expect(pull).toMatchObject({ success: true })
}

measure("sales during sync cycles and a year's reports (goal: 99 of 100 wait under 50 ms)", {
  rounds: 1,
  async before() {
    const latest = `SELECT order_no FROM orders ORDER BY id DESC LIMIT ${WAITING_ORDERS}`
    for (const table of ['orders', 'order_items', 'payment_transactions'])
      await run(`UPDATE ${table} SET ${DIRTY} WHERE order_no IN (${latest})`)
    await page.evaluate((account) => window.mensaro.sync.enable(account), office.account)
    await goTo('/reports')
    await press('本年')
  },
  async act() {
    const dishes = await query<Dish>('SELECT * FROM dishes WHERE stock_enabled LIMIT 4')
    const message = () => encode([1, 'db:transaction', memberSale(dishes)]) as string
    let selling = true
    // The flag is looked at between two runs only, so work under way is finished and counted.
    async function repeat(work: () => Promise<unknown>) {
      let times = 0
      for (; selling; times++) await work()
      return times
    }
    // The flag drops in `finally`, or a failed sale would leave both loops running for good.
    const [sales, reports, cycles] = await Promise.all([
      sellBesideThePage(Array.from({ length: SALES }, message)).finally(() => (selling = false)),
      repeat(reportOnTheYear),
      repeat(syncCycle),
    ])

    for (const { answer } of sales) expect(answer).toMatchObject({ success: true })
    const waits = sales.map(({ ms }) => Math.round(ms)).sort((a, b) => a - b)
    // The smallest wait that covers the share: of 600 sales, 0.99 takes index 594 - 1 = 593, and 1
    // takes 599, the longest.
    const within = (share: number) => waits[Math.ceil(share * SALES) - 1]
    tell(`99 of 100 sales are booked within ${within(0.99)} ms (goal: under 50)`)
    tell(`half within ${within(0.5)} ms, 9 of 10 within ${within(0.9)}, all within ${within(1)}`)
    tell(`meanwhile ${cycles} cycles and ${reports} reports (load ${loadavg()[0]})`)
  },
})
