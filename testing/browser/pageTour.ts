import type { Page } from 'puppeteer-core'
import type { App } from 'vue'
import type { Router } from 'vue-router'

interface Watched {
  /** Timers and observers that have been started and have not ended, each with where it began. */
  running: Map<unknown, string>
  /** Messages to the host. */
  sent: number
  routes: Router['getRoutes']
}

declare const watched: Watched

/** Runs in the page, ahead of its own code. */
function watch() {
  type Root = Element & { __vue_app__: App }
  const routes = () =>
    document.querySelector<Root>('#app')!.__vue_app__.config.globalProperties.$router.getRoutes()
  const state: Watched = { running: new Map(), sent: 0, routes }
  const { running } = state
  Object.assign(window, { watched: state })
  const caller = () => new Error().stack!.split('\n').slice(3, 5).join('')

  const { setTimeout: once, setInterval: every, clearTimeout: clear } = window as Window
  const start =
    (repeats: boolean) =>
    (work: () => void, ms?: number, ...values: []) => {
      const run = () => {
        if (!repeats) running.delete(id)
        work(...values)
      }
      const id = (repeats ? every : once)(run, ms)
      running.set(id, `${repeats ? 'interval' : 'time-out'} of ${ms} ms${caller()}`)
      return id
    }
  const end = (id: number) => (running.delete(id), clear(id))
  Object.assign(window, { setTimeout: start(false), setInterval: start(true) })
  Object.assign(window, { clearTimeout: end, clearInterval: end })

  for (const { name, prototype } of [ResizeObserver, IntersectionObserver, MutationObserver]) {
    const { observe, disconnect } = prototype
    prototype.observe = function (...values: unknown[]) {
      running.set(this, name + caller())
      Reflect.apply(observe, this, values)
    }
    prototype.disconnect = function () {
      running.delete(this)
      Reflect.apply(disconnect, this, [])
    }
  }

  const { send } = WebSocket.prototype
  WebSocket.prototype.send = function (data) {
    state.sent++
    send.call(this, data)
  }
}

/** For a walk through all pages that looks at what they leave behind. Signs out. */
export async function startPageTour(page: Page) {
  await page.evaluateOnNewDocument(watch)
  await page.reload()
  const session = await page.createCDPSession()

  const routes = await page.evaluate(() =>
    watched
      .routes()
      .filter(({ meta }) => meta.title && !meta.open)
      .map(({ path }) => path),
  )

  /** Libraries start to listen when their code loads, once and for no page in particular. */
  const loadAllCode = () =>
    page.evaluate(async () => {
      for (const { components } of watched.routes()) {
        if (typeof components?.default === 'function') await (components.default as () => unknown)()
      }
    })

  /** Waits until the page is drawn and asks the host for nothing more. */
  const visit = (route: string) =>
    page.evaluate(async (route) => {
      const shown = () => document.querySelector('main > .page')
      const left = location.hash === `#${route}` ? null : shown()
      location.hash = route
      while (!shown() || shown() === left) await new Promise(requestAnimationFrame)
      for (let before = -1; before !== watched.sent;) {
        before = watched.sent + 1
        await window.mensaro.getVersion()
        await new Promise(requestAnimationFrame)
      }
    }, route)

  /** Only what outlasts a page can keep its listeners alive. */
  async function listeners() {
    const found: string[] = []
    const lasting = ['window', 'document', 'document.documentElement', 'document.body']
    for (const expression of [...lasting, 'speechSynthesis', 'visualViewport']) {
      const objectGroup = 'tour'
      const { result } = await session.send('Runtime.evaluate', { expression, objectGroup })
      const { listeners } = await session.send('DOMDebugger.getEventListeners', {
        objectId: result.objectId!,
      })
      found.push(...listeners.map(({ type }) => `${type} listener on ${expression}`))
      await session.send('Runtime.releaseObjectGroup', { objectGroup })
    }
    return found
  }

  /** Every timer, observer and listener of the window. */
  const alive = async () => [
    ...(await page.evaluate(() => [...watched.running.values()])),
    ...(await listeners()),
  ]

  /** What is alive now and was not among `before`. */
  async function aliveSince(before: string[]) {
    const known = [...before]
    return (await alive()).filter(
      (each) => !known.includes(each) || !known.splice(known.indexOf(each), 1),
    )
  }

  return { routes, session, loadAllCode, visit, alive, aliveSince }
}
