import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { closeBrowser, usePagesPort } from './browser'
import { findBrowser } from './browserPath.js'
import { displays, onDisplayRemoved } from './displays'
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
  'a window covers the second display, and hears when that one goes',
  async () => {
    const window = await openWindow()
    await window.load(newPageAddress(9))
    const [first, second] = await displays()
    expect([first.primary, second.bounds.x, second.workArea.height]).toEqual([true, 1920, 800])

    window.showOn(second)
    const place = async () => (await window.page.send('Browser.getWindowForTarget')).bounds
    await expect.poll(place).toMatchObject({ left: 1920, width: 1280, windowState: 'fullscreen' })

    const gone = new Promise((resolve) => {
      const stop = onDisplayRemoved(({ id }) => {
        stop()
        resolve(id)
      })
    })
    // The watch has to have seen the display once.
    await displays()
    await window.page.send('Emulation.removeScreen', { screenId: second.id })
    expect(await gone).toBe(second.id)
  },
)
