/*
 * Runs the inbox with its socket against a fake head office and checks when it polls, signs in,
 * reconnects and stops. openInbox sets up a till for each test and reads the reconnect pauses from
 * the console lines, so the wording of that line matters here. The timing tests advance fake
 * timers by the service's own intervals and use until to let replies arrive in between.
 */
import { afterEach, expect, onTestFinished, test, vi } from 'vitest'
import { auth } from '@/host/services/sync/signIn'
import { tillAndOffice } from '@/testing/till'
import { fakeTimersOnly, until } from '@/testing/timers'
import { OnlineOrderService } from './onlineOrderService'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

async function openInbox() {
  const till = await tillAndOffice()
  const inbox = new OnlineOrderService(till.sync)
  // Registered at once, so that a failing test leaves no timer or socket behind either.
  onTestFinished(() => inbox.stop())
  const log = vi.spyOn(console, 'log').mockImplementation(() => {})
  // Takes the 5 out of a line with "WS 5s 后重连"; any other line yields an empty array, which
  // flatMap drops.
  const pauses = () => log.mock.calls.flatMap(([line]) => /WS (\d+)s 后重连/.exec(line)?.[1] ?? [])
  return { ...till, inbox, pauses }
}

test('an order is announced when it appears, and the list when its sequence changes', async () => {
  const { office, inbox, events } = await openInbox()
  const lists = [['A', 'B'], ['A', 'B'], ['B', 'A'], ['B'], ['B', 'A']]
  // Five lists and then null make six polls; the null has to be read as an empty list.
  office.answer('pending', ...lists.map((list) => list.map((orderNo) => ({ orderNo }))), null)
  for (let polls = 0; polls <= lists.length; polls++) await inbox.poll()

  // A is announced twice because the fourth list lacks it and the fifth brings it back. The second
  // poll repeats the first and sends nothing, while the third changes only the sequence and still
  // sends the list.
  expect(events('online-order:new').map(({ orderNo }) => orderNo)).toEqual(['A', 'B', 'A'])
  expect(events('online-order:pending-changed').map(({ length }) => length)).toEqual([
    2, 2, 1, 2, 0,
  ])
})

// The last column counts the sign-ins. A 401 or 403, as HTTP status or as code in the body, costs
// the token, so the next poll signs in again; the other troubles keep it.
test.each([
  [{ status: 401, body: { message: '令牌无效' } }, '令牌无效', 2],
  [{ body: { code: 403, message: '认证过期' } }, '认证过期', 2],
  [{ status: 503 }, '云端返回错误（HTTP 503）', 1],
  [{ body: '<html>' }, '轮询失败', 1],
  [{ body: { code: 200, data: { orderNo: 'A' } } }, '云端应答格式不正确', 1],
])(
  'a poll that meets %o keeps the list, and the next one recovers',
  async (trouble, reason, signIns) => {
    const { office, inbox } = await openInbox()
    office.place({ orderNo: 'A' })
    await inbox.poll()
    office.plan('pending', trouble)
    await inbox.poll()
    expect(inbox).toMatchObject({ lastError: reason, pendingOrders: [{ orderNo: 'A' }] })

    await inbox.poll()
    expect(inbox.lastError).toBeNull()
    expect(office.received('auth')).toHaveLength(signIns)
  },
)

test('the socket wakes the inbox, and the timer does so without it', async () => {
  const { office, inbox } = await openInbox()
  fakeTimersOnly()
  inbox.start()
  // A second start must replace the first, which the single socket below confirms.
  inbox.start()
  await until(() => office.awake.size && inbox.lastPollAt)
  office.place({ orderNo: 'A' })
  await until(() => inbox.find('A'))
  expect(office.sockets.size).toBe(1)

  office.orders.clear()
  // One poll interval: the emptied list has to be noticed by the timer's next poll.
  vi.advanceTimersByTime(15_000)
  await until(() => !inbox.find('A'))
})

test('a stop during the sign-in leaves neither poll nor socket', async () => {
  const { office, sync, inbox } = await openInbox()
  // The poll and the socket each ask for a sign-in at the start, so both have to be held back
  // until after the stop.
  const releases = [office.hold('auth'), office.hold('auth')]
  inbox.start()
  await until(() => office.received('auth').length === 2)
  inbox.stop()
  for (const release of releases) release()
  await until(() => sync.config.syncToken)
  // One more exchange gives a stray poll or socket time to show itself before the counts are read.
  await sync.pull()
  expect([office.received('pending').length, office.sockets.size, inbox.running]).toEqual([
    0,
    0,
    false,
  ])
})

test('a socket whose token is refused comes back after five seconds, signed in anew', async () => {
  const { office, sync, inbox, pauses } = await openInbox()
  await auth(sync)
  office.tokens.clear()
  // The poll gets a prepared answer, so that it is the socket that meets the refused token.
  office.answer('pending', [])
  fakeTimersOnly()
  inbox.start()
  await until(() => pauses().length)
  vi.advanceTimersByTime(5000)
  await until(() => office.awake.size)
  expect([pauses(), office.received('auth').length]).toEqual([['5'], 2])
})

// One sign-in is the test's own. A 403 drops the token and needs a second, while a 503 says
// nothing about the token.
test.each([
  [503, 1],
  [403, 2],
])('a socket refused with %i leaves %i sign-ins behind it', async (status, signIns) => {
  const { office, sync, inbox, pauses } = await openInbox()
  await auth(sync)
  office.rules.socketRefusal = status
  fakeTimersOnly()
  inbox.start()
  await until(() => pauses().length)
  office.rules.socketRefusal = undefined
  vi.advanceTimersByTime(5000)
  await until(() => office.awake.size)
  expect(office.received('auth')).toHaveLength(signIns)
})

test('an unreachable cloud is tried ever more rarely, until the stop', async () => {
  const { sync, inbox, pauses } = await openInbox()
  sync.saveConfig({ serverUrl: 'no address' })
  fakeTimersOnly()
  inbox.start()
  await vi.advanceTimersByTimeAsync(300_000)
  // The pause doubles from 5 up to the limit of 120. The first six add up to 275 seconds, so the
  // seventh has begun but not ended at 300.
  expect(pauses()).toEqual(['5', '10', '20', '40', '80', '120', '120'])
  inbox.stop()
  expect(vi.getTimerCount()).toBe(0)
})

test('a socket that answers no ping is dropped', async () => {
  const { office, inbox, pauses } = await openInbox()
  // The silence is measured with performance.now, so that clock has to move together with the
  // intervals.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval', 'performance'] })
  inbox.start()
  await until(() => office.awake.size)
  const [socket] = office.awake
  let pings = 0
  socket.on('ping', () => pings++)
  // Five beats take 150 seconds, more than the 90 allowed, so the line holds only if each pong
  // renews the limit.
  for (let beats = 1; beats <= 5; beats++) {
    vi.advanceTimersByTime(30_000)
    await until(() => pings === beats)
  }
  expect(pauses()).toEqual([])

  // A paused socket reads no ping and so sends no pong. At the third beat the silence is 90
  // seconds, which is still allowed; the fourth, at 120, cuts the line.
  socket.pause()
  vi.advanceTimersByTime(120_000)
  await until(() => pauses().length)
})
