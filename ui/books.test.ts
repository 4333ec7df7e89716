import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { toYuan } from '@/common/money'
import * as cashier from '@/testing/books/cashierSteps'
import { expectBalancedBooks, firstDay } from '@/testing/books/invariants'
import * as office from '@/testing/books/officeSteps'
import type { Dialog, Step } from '@/testing/books/step'
import { openStore, type Store } from '@/testing/books/store'
import * as tables from '@/testing/books/tableSteps'
import { addDays } from '@/ui/lib/reports/span'
import { useShift } from '@/ui/pages/cashier/useShift'

/** Each seed is a new store and 400 steps: `MENSARO_BOOKS_SEEDS=1-250` makes 100,000, `=17` repeats one. */
const [firstSeed, lastSeed = firstSeed] = (process.env.MENSARO_BOOKS_SEEDS ?? '1-2')
  .split('-')
  .map(Number)
const DAYS = 4
const STEPS_A_DAY = 100

/** How often each step is tried. */
const steps: [Step, number][] = [
  [cashier.sell, 5],
  [cashier.place, 5],
  [cashier.hold, 1],
  [cashier.resumeAndStore, 2],
  [cashier.resumeAndPay, 4],
  [cashier.resumeAndClear, 1],
  [tables.addDishes, 4],
  [tables.returnDish, 3],
  [tables.transfer, 2],
  [tables.merge, 2],
  [tables.split, 3],
  [tables.payAtTable, 5],
  [tables.loadMap, 1],
  [tables.reserve, 5],
  [tables.collectDeposit, 10],
  [tables.refundDeposit, 1],
  [tables.cancelReservation, 1],
  [tables.arrive, 8],
  [office.recharge, 3],
  [office.refundBalance, 1],
  [office.refundOrder, 5],
  [office.refundDishes, 5],
  [office.adjustStock, 3],
]
const lots = steps.flatMap(([step, weight]) => Array<Step>(weight).fill(step))

const wait = (seconds: number) => vi.setSystemTime(Date.now() + seconds * 1000)

/** Tickets and log entries follow a step without being waited for. */
const letFinish = () => new Promise(setImmediate)

interface Entry {
  step: string
  done: boolean
  told?: string
}

/** Staff in several windows: some dialogs stand open for a while, and some writes are overtaken. */
function staffOf(store: Store, diary: Entry[]) {
  const { db, dice, told } = store
  const standing: [Step, Dialog][] = []
  let books: Buffer

  async function confirm(step: Step, dialog: Dialog) {
    books = db.serialize()
    const done = await dialog.confirm()
    diary.push({ step: step.name, done, told: told.at(-1) })
    if (done) dialog.settle?.()
    await letFinish()
    if (!done) expect(db.serialize().equals(books), 'a refused step wrote nothing').toBe(true)
    wait(1)
    await expectBalancedBooks(store)
    books = db.serialize()
  }

  /** The longest standing dialog is confirmed between this one's last read and its write. */
  async function confirmOvertaken(step: Step, dialog: Dialog) {
    const { transaction } = window.mensaro.db
    let rival: Promise<void> | undefined
    const overtaking = vi
      .spyOn(window.mensaro.db, 'transaction')
      .mockImplementation(async (statements) => {
        overtaking.mockRestore()
        wait(1)
        await (rival = confirm(...standing.shift()!))
        return transaction(statements)
      })
    // The page takes what the rival's checks throw for a failed write.
    await confirm(step, dialog).finally(() => rival)
    overtaking.mockRestore()
  }

  async function take(step: Step) {
    const dialog = await step(store)
    if (!dialog) return
    if (dice.chance(0.25)) {
      standing.push([step, dialog])
      // A colleague has the same idea.
      if (dice.chance(0.6)) await take(step)
    } else if (standing.length && dice.chance(0.1)) await confirmOvertaken(step, dialog)
    else await confirm(step, dialog)
  }

  return function work() {
    wait(dice.between(0, 400))
    return standing.length && dice.chance(0.3)
      ? confirm(...standing.shift()!)
      : take(dice.pick(lots))
  }
}

/** Each day is one shift, which goes on past midnight. */
async function runStore(seed: number, diary: Entry[]) {
  const store = openStore(seed)
  const work = staffOf(store, diary)
  for (let day = 0; day < DAYS; day++) {
    vi.setSystemTime(`${addDays(firstDay, day)}T17:00:00`)
    const shift = useShift(() => {})
    store.money.drawer = store.dice.between(0, 100_000)
    shift.opening.reserve = toYuan(store.money.drawer)
    await shift.openShift()

    while (diary.length < (day + 0.5) * STEPS_A_DAY) await work()
    // Every other day somebody sets the clock back, once to a time before the shift.
    if (day % 2) wait(day > 2 ? -12 * 3600 : -3600)
    while (diary.length < (day + 1) * STEPS_A_DAY) await work()

    await shift.load()
    shift.closing.actualCash = toYuan(store.money.drawer)
    await shift.closeShift()
    expect(store.told.at(-1)).toBe('班次已结束')
  }
  store.db.close()
}

beforeAll(() => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // The host logs every refused transaction.
  vi.spyOn(console, 'error').mockReturnValue()
})
afterAll(() => void vi.useRealTimers())

test(
  'the books balance, whatever the staff do',
  { timeout: (lastSeed - firstSeed + 1) * 60_000 },
  async () => {
    const entries: Entry[] = []
    for (let seed = firstSeed; seed <= lastSeed; seed++) {
      const diary: Entry[] = []
      await runStore(seed, diary).catch((error) => {
        console.log(`Seed ${seed}, up to step ${diary.length}:`, diary.slice(-10))
        throw error
      })
      entries.push(...diary)
      vi.clearAllMocks()
    }

    // Books in which nothing happens balance too.
    const succeeded = new Set(entries.filter(({ done }) => done).map(({ step }) => step))
    expect(steps.map(([{ name }]) => name).filter((name) => !succeeded.has(name))).toEqual([])
    expect(entries.some(({ done }) => !done)).toBe(true)
  },
)
