/*
 * Tests the customer display through its IPC handlers and its manager, with the shell's windows,
 * displays and message sending replaced by fakes. The fakes share the `shell` record: tests change
 * `displays`, call the listeners in `watch` as the system would, and read `windows` and `shown`
 * for what came of it. Timers are fake too, so idle times pass at once. The manager outlives each
 * test, which is why every test ends with a close.
 */
import { EventEmitter } from 'node:events'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { customerScreenHandlers as channels } from '@/host/ipc/customerScreenHandler'
import { callScreen, orderScreen, resolveMediaUrl } from '@/host/services/customerDisplay/screens'
import type { watchDisplays } from '@/shell/displays'
import { mediaFile } from '@/shell/media'
import { openTestStore } from '@/testing/database'
import { customerScreenManager as manager, selectDisplay } from './customerScreen'
import { joinTill } from './till'

const at = (x: number) => ({ id: `at ${x}`, bounds: { x, y: 0, width: 800, height: 600 } })

/**
 * Emits nothing by itself: a test plays the system by emitting `ready`, `loaded`, `gone` or
 * `closed`. Even `close` only sets a flag, so the `closed` event can be made to come late. Unless
 * a test says otherwise, the window stands on the screen at 0.
 */
class FakeWindow extends EventEmitter {
  isClosed = false
  isShown = false
  get isVisible() {
    return this.isShown
  }
  inject() {}
  focus() {}
  showOn = () => void (this.isShown = true)
  isWithin = async ({ x }: { x: number }) => x === 0
  loads = 0
  async load() {
    this.loads += 1
  }
  close = () => void (this.isClosed = true)
}

/**
 * Hoisted because the mock factories below are moved above the imports and could not reach an
 * ordinary constant.
 */
const shell = vi.hoisted(() => ({
  windows: [] as FakeWindow[],
  shown: [] as string[],
  displays: [] as ReturnType<typeof at>[],
  watch: undefined as Parameters<typeof watchDisplays>[0] | undefined,
}))
vi.mock('@/shell/displays', () => ({
  displays: async () => shell.displays,
  watchDisplays(listeners: typeof shell.watch) {
    shell.watch = listeners
    // Once the watching has ended there is no listener left, hence the `?.` where a test may
    // already have closed the display.
    return () => (shell.watch = undefined)
  },
}))
vi.mock('@/shell/windows', () => ({
  // `push` returns the new length, so one less is the index of the window just made.
  openWindow: async () => shell.windows[shell.windows.push(new FakeWindow()) - 1],
}))
vi.mock('@/host/bridge/server', () => ({
  giveBridge() {},
  // A message without a mode is recorded as `config`; without a window nothing is recorded.
  sendTo: (window: unknown, _channel: string, { mode = 'config' }) =>
    window && shell.shown.push(mode),
}))

let store: ReturnType<typeof openTestStore>
beforeEach(() => {
  store = openTestStore()
  shell.windows.length = shell.shown.length = 0
  shell.displays = [at(0), at(800)]
  vi.useFakeTimers()
  vi.stubEnv('DISPLAY', ':0')
})
afterEach(async () => {
  // Done while the timers are still fake, as the manager's own were made with them.
  await channels['customer-screen:close']()
  vi.useRealTimers()
  vi.unstubAllEnvs()
  store.remove()
})

const open = (config = {}) =>
  channels['customer-screen:open']({ displayIndex: -1, idleTimeout: 30, ...config })
const stored = async () =>
  ((await channels['customer-screen:get-config']()) as { config: object }).config

// Index -1 looks for a screen other than the one at the origin, and of two mirrored ones takes the
// second. A chosen number of -1 reads past the array and so stands for `undefined`.
test.each([
  [[0, 800], -1, 1],
  [[-800, 0], -1, 0],
  [[0, 0], -1, 1],
  [[0], -1, -1],
  [[0, 800], 0, 0],
  [[0, 800], 2, -1],
])('of displays at %j, index %i chooses number %i', (places, index, chosen) => {
  const all = places.map(at)
  expect(selectDisplay(all, index)).toBe(all[chosen])
})

// With an idle time of 30, an order shown at 0 is still there at 29 and gives way at 30. Each new
// screen must cancel the timer of the last: a number called at 29 is still shown at 43. A payment
// has no limit, and a closed display neither turns idle nor takes an order.
test.each([
  ['show-order 29 1', 'order idle'],
  ['show-order 20 show-order 20', 'order order'],
  ['show-order 20 show-payment 600', 'order payment'],
  ['show-payment-complete 2 show-order 2', 'payment-complete order'],
  ['show-payment-complete 2 show-call-number 14', 'payment-complete call-number'],
  ['show-order 29 show-call-number 14', 'order call-number'],
  ['show-call-number 15', 'call-number idle'],
  ['show-order close 30 show-order', 'order'],
])('%s (numbers are seconds) shows %s', async (steps, shown) => {
  await open()
  for (const step of steps.split(' ')) {
    // The name of a step gives `NaN`, which is falsy, and so goes to the handler.
    if (Number(step)) vi.advanceTimersByTime(Number(step) * 1000)
    else await channels[`customer-screen:${step as 'show-order'}`]({})
  }
  expect(shell.shown.join(' ')).toBe(shown)
})

test('a close does not overtake an opening, nor a replaced window take its successor along', async () => {
  // Started together without waiting, so only the manager's own queue can keep them in order.
  await Promise.all([open(), channels['customer-screen:close'](), open()])
  const [replaced, current] = shell.windows
  // The event of the first window comes after the second was opened and must not clear the second.
  replaced.emit('closed')
  current.emit('loaded')
  expect([replaced.isClosed, current.isClosed, ...shell.shown]).toEqual([
    true,
    false,
    'config',
    'idle',
  ])
})

test('a window that was closed before its page had painted does not come up any more', async () => {
  await open()
  await open()
  const [closed, current] = shell.windows
  for (const window of shell.windows) window.emit('ready')
  expect([closed.isShown, current.isShown]).toEqual([false, true])
})

test('a message is only sent while there is a window', async () => {
  const send = () => manager.sendToScreen('customer-screen:update', callScreen({}))
  expect(send()).toBe(false)
  await open()
  expect(send()).toBe(true)
  expect(await manager.closeWindow()).toEqual({ success: true, message: '副屏已关闭' })
  expect(send()).toBe(false)
})

test('a page that crashed is loaded anew, but not for ever', async () => {
  await open()
  const [window] = shell.windows
  // The comma lets the handler of `gone` run before the counts are read.
  const crash = () => (window.emit('gone'), [window.loads, window.isClosed])
  expect(crash()).toEqual([2, false])
  vi.advanceTimersByTime(3_600_000)
  // The opening is load 1 and the first crash load 2. A crash an hour later is forgiven with load
  // 3, but another straight after it closes the window.
  expect([crash(), crash()]).toEqual([
    [3, false],
    [3, true],
  ])
})

test.each([
  ['that was unplugged opens again when it returns', '', true],
  ['that somebody closed meanwhile stays closed', 'close', false],
])('a display %s', async (_, closed, opens) => {
  await open()
  const [first, second] = shell.displays
  shell.displays = [first]
  shell.watch!.removed(second as never)
  if (closed) await channels['customer-screen:close']()
  // The return of some other screen must not open the display.
  shell.watch?.added(first as never)
  const isOpen = async () =>
    (await channels['customer-screen:get-status']()) as { status: { isOpen: boolean } }
  expect(await isOpen()).toMatchObject({ status: { isOpen: false } })
  shell.displays = [first, second]
  shell.watch?.added(second as never)
  // The asynchronous form also lets pending promises run, which the reopening needs.
  await vi.advanceTimersByTimeAsync(1)
  expect(await isOpen()).toMatchObject({ status: { isOpen: opens } })
})

test('a display that the system has moved over the till goes back to its screen', async () => {
  await open()
  const [window] = shell.windows
  window.emit('ready')
  const look = async () => {
    shell.watch!.unchanged()
    await vi.advanceTimersByTimeAsync(1)
    return [window.isClosed, shell.windows.length]
  }
  // The window is still on its own screen, so a look changes nothing; below it is found on the
  // till's, and is replaced by a second window.
  window.isWithin = async ({ x }) => x === 800
  expect(await look()).toEqual([false, 1])
  window.isWithin = async ({ x }) => x === 0
  expect(await look()).toEqual([true, 2])
})

test.each([
  ['returns when the till has left that screen', '', true],
  ['stays closed when somebody switched it off meanwhile', 'close', false],
])('a display that the till has covered %s', async (_, closed, opens) => {
  const till = new FakeWindow()
  joinTill(till as never)
  // The joined till outlasts the test unless it is seen to close, and would then block screens in
  // later ones.
  onTestFinished(() => void till.emit('closed'))
  await open({ displayIndex: 1 })
  shell.windows[0].emit('ready')
  const isOpenAfterLook = async () => {
    shell.watch?.unchanged()
    await vi.advanceTimersByTimeAsync(1)
    return manager.isOpen()
  }
  till.isWithin = async ({ x }) => x === 800
  // Looked at twice, since the second look must not reopen it while the till is still there.
  expect([await isOpenAfterLook(), await isOpenAfterLook()]).toEqual([false, false])
  if (closed) await channels['customer-screen:close']()
  till.isWithin = async ({ x }) => x === 0
  // While they slept, the screens have changed places in the system's list.
  shell.displays = [at(800), at(0)]
  // Index 1 now names the screen at 0, where the till stands, so going by the stored index alone
  // would be refused.
  expect(await isOpenAfterLook()).toBe(opens)
})

test('a display is refused where the till stands and where no window can be placed, not without a screen', async () => {
  const till = new FakeWindow()
  joinTill(till as never)
  expect(await open({ displayIndex: 0 })).toMatchObject({
    success: false,
    message: expect.stringContaining('收银界面'),
  })
  expect(await open({ displayIndex: 1 })).toMatchObject({ success: true })
  vi.stubEnv('DISPLAY', undefined)
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
  expect(await open({ displayIndex: 1 })).toMatchObject({
    success: false,
    message: expect.stringContaining('Wayland'),
  })
  // With neither variable set, even the till's own screen is accepted.
  vi.stubEnv('WAYLAND_DISPLAY', undefined)
  expect(await open({ displayIndex: 0 })).toMatchObject({ success: true })
  till.emit('closed')
})

test('an opening stores its record, zeros included, and a failed one nothing', async () => {
  const before = await stored()
  expect(await open({ displayIndex: 5 })).toEqual({
    success: false,
    message: '未找到可用的外部显示器',
  })
  expect(await stored()).toEqual(before)
  await open({ displayIndex: 0, idleTimeout: 0 })
  // Both zeros are real choices and would be lost if a falsy value were replaced by a default.
  expect(await stored()).toMatchObject({ enabled: true, displayIndex: 0, idleTimeout: 0 })
})

// The first is broken JSON; the others parse, but not to a record with content.
test.each(['{', 'null', '[]', '"你好"'])(
  'idle content stored as %s is the welcome',
  async (text) => {
    store.db
      .prepare("UPDATE settings SET value = ? WHERE key = 'customer_screen_idle_content'")
      .run(text)
    expect(await stored()).toMatchObject({ idleContent: { type: 'text', text: '欢迎光临' } })
  },
)

// Web addresses are only trimmed, relative paths become media addresses, and a path that climbs
// out of the store gives an empty text.
test.each([
  [' HTTPS://cloud/a.png ', /^HTTPS:\/\/cloud\/a.png$/],
  ['dishes/a.png', /^http:\/\/mensaro.localhost\/media\/.+\/a.png$/],
  ['../database/mensaro.db', /^$/],
  [null, /^$/],
])('the medium %s', (reference, address) => expect(resolveMediaUrl(reference)).toMatch(address))

test('a dish picture is never a file outside the image store', () => {
  const [{ image }] = orderScreen({ items: [{ image: store.db.name }] }).data.items
  // `join` hangs even an absolute path below the images folder, so the database's own path leads
  // to no database.
  expect(mediaFile(new URL(image).pathname)).toBe(join(store.dataDir, 'images', store.db.name))
})
