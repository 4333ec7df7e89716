import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeBrowser, usePagesPort } from './browser'
import { findBrowser } from './browserPath.js'
import { displays, watchDisplays } from './displays'
import { newPageAddress, servePages } from './pages'
import { openWindow } from './windows'

const folder = mkdtempSync(join(tmpdir(), 'mensaro-displays-'))

beforeAll(async () => {
  // The real browser, on two displays that are not there.
  const screens = '--screen-info={0,0 1920x1080}{1920,0 1280x800}'
  writeFileSync(join(folder, 'chromium'), `#!/bin/sh\nexec ${findBrowser()} "${screens}" "$@"\n`)
  chmodSync(join(folder, 'chromium'), 0o755)
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  vi.stubEnv('MENSARO_DATA_DIR', folder)
  vi.stubEnv('DISPLAY', undefined)
  vi.stubEnv('WAYLAND_DISPLAY', undefined)
  usePagesPort((await servePages()).port)
})
afterAll(async () => {
  await closeBrowser()
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test.runIf(process.platform === 'linux')(
  'a window covers the second display, and hears when that one goes and returns',
  async () => {
    const window = await openWindow()
    await window.load(newPageAddress(9))
    const [first, second] = await displays()
    expect([first.primary, second.bounds.x, second.workArea.height]).toEqual([true, 1920, 800])

    window.showOn(second)
    const bounds = async () => (await window.page.send('Browser.getWindowForTarget')).bounds
    await expect.poll(bounds).toMatchObject({ left: 1920, width: 1280, windowState: 'fullscreen' })

    const heard: string[] = []
    const stop = watchDisplays({
      removed: ({ id }) => heard.push(`-${id}`),
      added: ({ id }) => heard.push(`+${id}`),
      unchanged() {},
    })
    // The watch has to have seen the display once.
    await displays()
    await window.page.send('Emulation.removeScreen', { screenId: second.id })
    await expect.poll(() => heard).toEqual([`-${second.id}`])
    const place = { left: 1920, top: 0, width: 1280, height: 800 }
    const { screenInfo } = await window.page.send('Emulation.addScreen', place)
    await expect.poll(() => heard).toEqual([`-${second.id}`, `+${screenInfo.id}`])
    stop()
  },
)
