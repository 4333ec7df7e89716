import { formatLocalDateTime, getTodayLocalDate } from '@/common/time'
import { fail, failWithError, leaveToStaff } from '@/ui/core/actions'
import { announceTables } from '@/ui/core/tableChanges'
import type { WaitingTicket } from '@/ui/lib/printing/waitingTickets'
import {
  autoPrintKitchenOrder,
  failedHere,
  findWaitingTickets,
  idlePrinters,
  lockOf,
  noteToldDishes,
} from './kitchenTickets'

/** Milliseconds in which a stored order is sure to have begun printing. */
const BEGINS_WITHIN = 5000
let nextLook: ReturnType<typeof setTimeout> | undefined

function lookAgain() {
  nextLook = undefined
  tellMissedTickets().catch(console.error)
}

/** Those on record that are not printing now, in any window. */
async function findMissedTickets(): Promise<WaitingTicket[]> {
  const { held = [], pending = [] } = await navigator.locks.query()
  // Who only waits for a ticket holds its lock for a moment too, but shares it.
  const tickets = [...held, ...pending].filter(({ mode }) => mode !== 'shared')
  const printing = new Set(tickets.map(({ name }) => name))
  const now = Date.now()
  const [from, to] = [now - BEGINS_WITHIN, now].map((time) => formatLocalDateTime(new Date(time)))
  const begins = ({ orderNo, grownAt }: WaitingTicket) =>
    !failedHere.has(orderNo) && grownAt >= from && grownAt <= to
  const waiting = await findWaitingTickets()
  const missed = waiting.filter((each) => !printing.has(lockOf(each.orderNo)) && !begins(each))
  // Another window may still see the lock of a ticket that has just failed.
  if (missed.length < waiting.length) nextLook ??= setTimeout(lookAgain, BEGINS_WITHIN + 1000)
  return missed
}

const advise = (orders: number) =>
  `后厨可能没有收到以下 ${orders} 单菜品。请检查打印机后重新打印；后厨已经知道的，请关闭本提示`

function describe({ guests, begunAt, dishes, remark }: WaitingTicket): string {
  const time = begunAt.slice(begunAt.startsWith(getTodayLocalDate()) ? 11 : 5, 16)
  return `${guests}（${time}）：${dishes.join('、')}${remark ? `。备注：${remark}` : ''}`
}

let warning: { about: string; close(): void } | undefined
let isSendingAgain = false

/** Keeps one warning of all tickets that did not come out. */
export async function tellMissedTickets(): Promise<void> {
  const missed = await findMissedTickets()
  const about = missed.length ? JSON.stringify(missed) : undefined
  if (isSendingAgain || about === warning?.about) return
  warning?.close()
  warning = undefined
  if (!about) return
  const text = [advise(missed.length), ...missed.map(describe)].join('\n')
  const remedy = { text: '全部重新打印', run: sendAgain }
  warning = { about, close: leaveToStaff(text, () => void haveTold(missed), remedy) }
}

async function haveTold(tickets: WaitingTicket[]) {
  // While somebody read it, a longer one may have taken its place.
  warning?.close()
  warning = undefined
  await noteToldDishes(tickets.flatMap(({ lineIds }) => lineIds))
  // Other windows warn of them too.
  announceTables()
}

/** In their order; the first that fails again would only be followed by others. */
async function sendAgain() {
  isSendingAgain = true
  try {
    for (const { orderNo } of await findMissedTickets()) {
      const result = await autoPrintKitchenOrder(orderNo)
      if (!('reason' in result) || result.reason === 'nothing-new') continue
      const reason = result.reason === 'no-printer' ? idlePrinters : result.reason
      return fail('重新打印失败：', reason)
    }
  } catch (error) {
    failWithError('重新打印失败：', error)
  } finally {
    isSendingAgain = false
    announceTables()
  }
}
