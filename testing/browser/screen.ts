import type { ElementHandle, KeyInput, Locator, Page } from 'puppeteer-core'
import type { SqlParams } from '@/common/sql'

/** What is being read, or is opening or closing. */
const unsettled = '.el-loading-mask, :is([class*="fade-"], [class*="zoom-"])[class*="-active"]'

/** What a user does on a page, and a look behind it; `page` is asked at every step. */
export function onScreen(page: () => Page) {
  let inDialog: { x: number; y: number; at: number } | null = null

  /**
   * Who closed a dialog looks before pressing what lay under it: the pages take anything faster for
   * an accident.
   */
  async function tap(target: Locator<Element>) {
    const place = await (
      await target.waitHandle()
    ).evaluate((each) => {
      const { x, y, width, height } = each.getBoundingClientRect()
      return { x: x + width / 2, y: y + height / 2, inDialog: !!each.closest('.el-overlay') }
    })
    if (inDialog && Math.hypot(place.x - inDialog.x, place.y - inDialog.y) < 60) {
      const early = inDialog.at + 600 - Date.now()
      await new Promise((resolve) => setTimeout(resolve, early))
    }
    await target.click()
    inDialog = place.inDialog ? { ...place, at: Date.now() } : null
  }

  /** A list that is being read swallows clicks. */
  async function click(selector: string) {
    await page().waitForFunction(() =>
      [...document.querySelectorAll('.el-loading-mask')].every((mask) => !mask.checkVisibility()),
    )
    await tap(page().locator(selector))
  }

  const missing = (text: string) => async (cause: unknown) => {
    const shown = await page().evaluate(() => document.body.innerText)
    throw new Error(`Nothing in sight says "${text}", but:\n${shown}`, { cause })
  }

  /**
   * The first element in sight with this text in the topmost dialog or box, else on the page. Its
   * hot key and the mark of an idle control don't count.
   */
  async function find(selector: string, text: string, within?: string) {
    const found = await page()
      .waitForFunction(
        (selector, text, within, unsettled) => {
          const inSight = (root: ParentNode, css: string) =>
            [...root.querySelectorAll<HTMLElement>(css)].filter((each) => each.checkVisibility())
          const layers = inSight(document, '.el-overlay').sort(
            (a, b) => Number(a.style.zIndex) - Number(b.style.zIndex),
          )
          if (inSight(document, unsettled).length) return
          const roots = within
            ? inSight(document, within)
            : [...inSight(document, '.el-popper'), layers.at(-1) ?? document.body]
          return roots
            .flatMap((root) => inSight(root, selector))
            .find(
              (each) =>
                each.innerText.replace(/\((F\d+|Ctrl\+.+)\)$|暂不生效$/, '').trim() === text &&
                !each.matches(':disabled, .is-disabled, .is-loading'),
            )
        },
        {},
        selector,
        text,
        within,
        unsettled,
      )
      .catch(missing(text))
    return found as ElementHandle<HTMLElement>
  }

  const atRest = () =>
    page().waitForFunction(
      (unsettled) => ![...document.querySelectorAll(unsettled)].some((e) => e.checkVisibility()),
      {},
      unsettled,
    )

  const pressable = 'button, label, a, [role=tab], [role=option], [role=menuitem]'

  return {
    atRest,
    click,

    findButton: (text: string, within?: string) => find(pressable, text, within),

    /** Presses the button, tab, option or box with exactly this text, its hot key aside. */
    async press(text: string, within?: string) {
      await tap((await find(pressable, text, within)).asLocator())
    },

    /** Touches this button, and half a second later what has taken its place. */
    async touchTwice(text: string) {
      const button = await find(pressable, text)
      const { x, y } = await button.clickablePoint()
      const session = await page().createCDPSession()
      // Timed here: on a busy machine the second would come too late to be an accident.
      const begun = Date.now() / 1000
      for (const later of [0, 1]) {
        const place = { x: x + 25 * later, y, timestamp: begun + 0.45 * later }
        for (const type of ['mousePressed', 'mouseReleased'] as const) {
          const touch = { ...place, type, button: 'left', clickCount: 1 } as const
          await session.send('Input.dispatchMouseEvent', touch)
        }
        await page().waitForFunction(
          (button, x, y) => !button.contains(document.elementFromPoint(x, y)),
          {},
          button,
          x,
          y,
        )
      }
      await session.detach()
    },

    /** Presses a key once the screen has come to rest. */
    async key(name: KeyInput) {
      await atRest()
      await page().keyboard.press(name)
    },

    /** Types over what the form's field with this label holds. */
    async enter(label: string, text: string) {
      const caption = await find('.el-form-item__label', label)
      const field = await caption.evaluateHandle((each) =>
        each.parentElement!.querySelector<HTMLElement>('input, textarea')!,
      )
      await field.evaluate((each) => (each as HTMLInputElement).select())
      await field.type(text)
      await field.evaluate((each) => each.blur())
    },

    /** Types a code and Enter as fast as a scanner does, however busy this machine is. */
    async scan(code: string) {
      const session = await page().createCDPSession()
      let timestamp = Date.now() / 1000
      for (const text of `${code}\r`) {
        const key =
          text === '\r' ? { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13 } : { key: text }
        timestamp += 0.001
        await session.send('Input.dispatchKeyEvent', { type: 'keyDown', text, timestamp, ...key })
        await session.send('Input.dispatchKeyEvent', { type: 'keyUp', timestamp, ...key })
      }
      await session.detach()
    },

    says: (text: string) =>
      page()
        .waitForFunction((wanted) => document.body.innerText.includes(wanted), {}, text)
        .catch(missing(text)),

    /** Waits until the cart costs this. */
    due: (amount: string) =>
      page().waitForSelector(`[data-test="amount-due"]::-p-text(¥${amount})`),

    goTo: (route: string) => page().evaluate((hash) => void (location.hash = hash), route),

    query: <Row = Record<string, unknown>>(sql: string, params: SqlParams = []) =>
      page().evaluate(
        async (sql, params) => {
          const reply = await window.mensaro.db.query(sql, params)
          if (!reply.success) throw new Error(reply.error)
          return reply.data
        },
        sql,
        params,
      ) as Promise<Row[]>,

    run: (...statements: string[]) =>
      page().evaluate(async (list) => {
        const reply = await window.mensaro.db.transaction(list.map((sql) => ({ sql })))
        if (!reply.success) throw new Error(reply.error)
      }, statements),
  }
}
