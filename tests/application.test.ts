/*
 * Starts the real host with its browser and checks what no single part can show: the bridge
 * between page and host, the limits on windows and navigation, downloads, and how starts and ends
 * behave when another till is running, frozen or killed. The tests down to the closing of the last
 * window share one `app`, so their order matters and each has to leave it running with one page.
 * The later ones start hosts of their own in new folders. A host is judged by its exit code and by
 * what it printed.
 */
import { execFile } from 'node:child_process'
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { promisify } from 'node:util'
import Database from 'better-sqlite3'
import type { Page, Protocol } from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import HostSocket from 'ws'
import {
  eventually,
  startApplication,
  startHost,
  type RunningApplication,
} from '@/testing/browser/application'

/**
 * Collected so that they can be removed at the very end, once the shared application has let go of
 * its files.
 */
const folders: string[] = []
const newFolder = () => {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-'))
  folders.push(folder)
  return folder
}

const home = newFolder()
mkdirSync(join(home, '.config'))
// Tells the host where this user's downloads go. The folder itself is not made here, so the
// downloads test also shows that it gets created.
writeFileSync(join(home, '.config', 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="$HOME/下载"\n')

let app: RunningApplication
beforeAll(async () => {
  const env = { HOME: home, XDG_CONFIG_HOME: '', MENSARO_DEBUG: 'true' }
  app = await startApplication({ env })
})
afterAll(async () => {
  await app?.stop()
  for (const folder of folders) rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
})

test('a page reaches the host and its database', async () => {
  expect(await app.page.evaluate(() => window.mensaro.getVersion())).toBe('1.0.0')
  expect(await app.page.evaluate(() => window.mensaro.db.query('SELECT ? AS a', ['菜']))).toEqual({
    success: true,
    data: [{ a: '菜' }],
  })
})

test('a change is told to every window, and only to those who still listen', async () => {
  const heard = await app.page.evaluate(async () => {
    const { table, events } = window.mensaro
    const names: string[] = []
    const told = new Promise((resolve) => {
      // Stopping twice must neither fail nor take away the listener registered next; 'stopped'
      // must not turn up among the names.
      const stop = table.onChanged(() => names.push('stopped'))
      table.onChanged((...payload: unknown[]) => names.push(`onChanged ${payload.length}`))
      events.on('table:changed', (delivery) => resolve(names.push(typeof delivery)))
      stop()
      stop()
    })
    table.notifyChanged()
    await told
    events.removeAllListeners('table:changed')
    table.notifyChanged()
    // This round trip gives the second notice time to arrive, so a listener that was still
    // registered would have added its name by now.
    await window.mensaro.getVersion()
    return names
  })
  expect(heard).toEqual(['onChanged 0', 'object'])
})

test('strangers get no answer, and the till goes on', async () => {
  // The cast gets a channel past the types that the host does not offer; the refusal has to name
  // it.
  const refusal = app.page.evaluate(() =>
    window.mensaro.invoke('db:exec' as 'db:query', {} as never),
  )
  await expect(refusal).rejects.toThrow('db:exec')

  // The port is known only from what the host has printed.
  const port = /Pages on port (\d+)/.exec(app.output())![1]
  expect((await fetch(`http://127.0.0.1:${port}/ui/`)).status).toBe(403)
  // Who lacks the secret is refused at the handshake, before a frame of any size can come.
  for (const [origin, secret] of [
    ['http://example.com', []],
    ['http://mensaro.localhost', []],
    ['http://mensaro.localhost', ['a-wrong-key']],
  ] as const) {
    const headers = { Host: 'mensaro.localhost' }
    const socket = new HostSocket(`ws://127.0.0.1:${port}/bridge`, [...secret], { headers, origin })
    // Settles on `open` as well, so that a connection let in by mistake fails the check below at
    // once and does not hang the test.
    const answer = await new Promise((resolve) => socket.on('error', resolve).on('open', resolve))
    expect(String(answer)).toContain('403')
  }

  expect(await app.page.evaluate(() => window.mensaro.getVersion())).toBe('1.0.0')
})

test('no link, popup or address leads out of the application', async () => {
  const { page, browser } = app
  // Tries each way out that a page has by itself: a link to a new window, a popup, a blob and a
  // foreign address.
  await page.evaluate(() => {
    const link = Object.assign(document.createElement('a'), { href: '/ui/', target: '_blank' })
    document.body.append(link)
    link.click()
    window.open('/ui/')
    location.href = URL.createObjectURL(new Blob(['blob'], { type: 'text/html' }))
    location.href = 'http://example.com/'
  })
  const devtools = await page.createCDPSession()
  const relative = ['www.example.com', '/icon.svg', '/new/1'].map(
    (link) => new URL(link, page.url()).href,
  )
  for (const url of ['file:///etc/hostname', ...relative]) {
    const { errorText } = await devtools.send('Page.navigate', { url })
    expect(errorText, url).toBe('net::ERR_ABORTED')
  }
  await eventually(async () => (await browser.pages()).length === 1, 'one page')
  expect(page.url()).toMatch(/^http:\/\/mensaro\.localhost\/ui\//)
  expect(await page.evaluate(() => document.title)).toContain('登录')
})

test('developer tools are closed, however they were opened', async () => {
  const browser = await app.browser.target().createCDPSession()
  const { targetInfo } = await (await app.page.createCDPSession()).send('Target.getTargetInfo')
  const tools = await browser.send('Target.openDevTools', { targetId: targetInfo.targetId })
  // Closing takes a moment, so the list of targets is read again until the id of the tools is
  // gone.
  await eventually(async () => {
    const { targetInfos } = await browser.send('Target.getTargets')
    return targetInfos.every(({ targetId }) => targetId !== tools.targetId)
  }, 'the tools to close')
})

/** Changes a page's window as its user would, and waits for what the host makes of that. */
async function reshape(page: Page, bounds: Protocol.Browser.Bounds, expected: object) {
  const session = await page.createCDPSession()
  const { windowId } = await session.send('Browser.getWindowForTarget')
  // Chromium refuses to resize a window that is maximised or full screen, so it is made normal
  // first.
  await session.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } })
  await session.send('Browser.setWindowBounds', { windowId, bounds })
  const shape = async () => (await session.send('Browser.getWindowForTarget')).bounds
  await expect.poll(shape).toMatchObject(expected)
}

test('the main window keeps its least size', () =>
  reshape(app.page, { width: 600, height: 800 }, { width: 1200, height: 800 }))

test('downloads land in the download folder, numbered when the name is taken', async () => {
  await app.page.evaluate(() => {
    for (const text of ['1', '2', '3']) {
      const href = URL.createObjectURL(new Blob([text]))
      Object.assign(document.createElement('a'), { href, download: '订单.csv' }).click()
    }
  })
  const folder = join(home, '下载')
  const names = () => readdirSync(folder).filter((name) => name.endsWith('.csv'))
  // The folder must be looked for first, as reading a missing one throws.
  await eventually(() => existsSync(folder) && names().length === 3, 'three files')
  // A space sorts before a full stop, so the numbered names come before the plain one.
  expect(names().sort()).toEqual(['订单 (1).csv', '订单 (2).csv', '订单.csv'])
})

test('the full-screen cashier is there once, and closing it twice does no harm', async () => {
  const { page, browser } = app
  // Both calls go out at once, before either has a window to find; both succeed, yet just one page
  // joins the main one.
  const both = await page.evaluate(() => {
    const { openCashierFullscreen } = window.mensaro.window
    return Promise.all([openCashierFullscreen(), openCashierFullscreen()])
  })
  expect(both).toEqual([{ success: true }, { success: true }])
  expect(await browser.pages()).toHaveLength(2)
  const cashier = (await browser.pages()).find((each) => each !== page)!
  // A held Escape ends full screen.
  await cashier.waitForFunction(() => outerWidth === screen.width && outerHeight === screen.height)
  // Leaves full screen as a user would, and expects the host to put the window back.
  await reshape(cashier, { width: 640 }, { windowState: 'fullscreen' })
  // Its own answer comes to a window that has gone.
  await cashier.evaluate(() => void window.mensaro.window.closeCashierFullscreen())
  await eventually(async () => (await browser.pages()).length === 1, 'the cashier window to close')
  expect(await page.evaluate(() => window.mensaro.window.closeCashierFullscreen())).toEqual({
    success: true,
  })

  // The late end of the first window must not let go of the second.
  await page.evaluate(async () => {
    const { openCashierFullscreen, closeCashierFullscreen } = window.mensaro.window
    await openCashierFullscreen()
    await closeCashierFullscreen()
    await openCashierFullscreen()
  })
  await eventually(async () => (await browser.pages()).length === 2, 'one cashier window')
  await page.evaluate(() => window.mensaro.window.closeCashierFullscreen())
  await eventually(async () => (await browser.pages()).length === 1, 'no cashier window')
})

test('`npm start` neither installs nor builds under the running till', async () => {
  // An update that has only been unpacked.
  const update = newFolder()
  // No installed packages are copied, so the script has to notice the running till, by its data
  // folder, before it needs them. The exact output below proves that nothing was installed or
  // built on the way.
  for (const part of ['package.json', 'scripts', 'shell'])
    cpSync(part, join(update, part), { recursive: true })
  const env = { ...process.env, MENSARO_DATA_DIR: app.dataDir }
  const { stdout } = await promisify(execFile)(
    process.execPath,
    [join(update, 'scripts/start.js')],
    { env },
  )
  expect(stdout).toBe('程序已在运行，已显示它的窗口\n')
})

test('a later start shows the running till, and one that hangs is told of', async () => {
  const { dataDir, pid, output } = app
  expect(await startHost({ dataDir }).exited).toBe(0)
  expect(output()).toContain('[Event] App activated')

  // A stopped process keeps what it holds but answers nothing, which is how a hanging till looks
  // from outside.
  process.kill(pid, 'SIGSTOP')
  const late = startHost({ dataDir })
  try {
    expect(await late.exited).toBe(1)
  } finally {
    // In `finally`, because the tests that follow need the shared till awake even if this one
    // fails.
    process.kill(pid, 'SIGCONT')
  }
  expect(late.output()).toContain('程序已在运行，但没有响应')
})

test('a start waits for a till that is still sending its last data', async () => {
  const dataDir = newFolder()
  // An exclusive transaction on the lock file plays the part of the old till, and closing the
  // database after seven seconds lets the next one in.
  const lock = new Database(join(dataDir, 'host.lock'))
  lock.exec('BEGIN EXCLUSIVE')
  const next = startHost({ dataDir })
  setTimeout(() => lock.close(), 7000)
  await eventually(() => next.output().includes('Initialization completed'))
  next.host.kill()
  expect(await next.exited).toBe(0)
})

test('a till that is held up while it starts is not taken for one that hangs', async () => {
  const first = startHost({ dataDir: newFolder(), env: { MENSARO_DEBUG: 'true' } })
  await eventually(() => first.output().includes('All IPC handlers registered'))
  // Frozen in the middle of its start, this host must be reported as starting, with exit code 0,
  // unlike the one above that was frozen while running and gave 1.
  first.host.kill('SIGSTOP')
  const late = startHost({ dataDir: first.folder })
  try {
    expect(await late.exited).toBe(0)
  } finally {
    // A stopped process would not act on a milder signal, whereas SIGKILL ends it all the same.
    first.host.kill('SIGKILL')
  }
  expect(late.output()).toContain('程序正在启动')
})

// Ends the shared application, so a test that uses `app` has to stand above this one.
test('closing the last window ends the host in order', async () => {
  await app.page.close()
  expect(await app.exited).toBe(0)
  expect(app.output()).toContain('数据库连接已关闭')
})

test('a killed till leaves its store free, and a full disk under its log does not stop it', async () => {
  const dataDir = newFolder()
  // Each write to /dev/full fails as on a full disk, so the log cannot be written from the first
  // line on.
  symlinkSync('/dev/full', join(dataDir, 'app.log'))
  const killed = await startApplication({ dataDir })
  process.kill(killed.pid, 'SIGKILL')
  // A leftover of a restore that was cut short; the next start has to clear it away and still open
  // its store.
  const halfRestored = join(dataDir, 'database', 'mensaro.db.new')
  writeFileSync(halfRestored, '')
  const next = await startApplication({ dataDir })
  expect(await next.page.evaluate(() => window.mensaro.getVersion())).toBe('1.0.0')
  expect(existsSync(halfRestored)).toBe(false)
  await next.stop()
})

test('a start that is broken off is no failure', async () => {
  const { host, exited, output } = startHost({
    dataDir: newFolder(),
    env: { MENSARO_DEBUG: 'true' },
  })
  await eventually(() => output().includes('All IPC handlers registered'))
  // Sends SIGTERM while the start is under way. It has to count as an orderly end, with code 0 and
  // no message of failure.
  host.kill()
  expect(await exited).toBe(0)
  expect(output()).not.toContain('软件启动失败')
})

test('without a browser the start says what is missing', async () => {
  // The inner folder does not exist yet, so the host has to make it, and its permissions below are
  // the host's own doing.
  const dataDir = join(newFolder(), 'new')
  const { exited, output } = startHost({ env: { PATH: '' }, dataDir })
  expect(await exited).toBe(1)
  expect(output()).toContain('软件启动环境初始化失败，无法继续运行。')
  expect(output()).toContain('未找到浏览器')
  // The mask strips the file type and leaves the permission bits: full access for the owner and
  // none for others. Windows has no such bits to check.
  if (process.platform !== 'win32') expect(statSync(dataDir).mode & 0o777).toBe(0o700)
})
