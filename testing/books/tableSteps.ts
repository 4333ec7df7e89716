/*
 * Plays the dining room: ordering at tables, moving and paying orders, and taking reservations
 * from booking to arrival. A step reads tables, orders or reservations when its dialog opens, and
 * `confirm` later hands those same rows to the page's action, so they may be out of date by then.
 * Steps that find no suitable row resolve to undefined. The deposit steps and the cancelling of a
 * reservation also book their money through `settle`; paying at a table leaves its dialog to
 * `checkOut`.
 */
import { toFen } from '@/common/money'
import { formatLocalDateTime } from '@/common/time'
import { addReservation } from '@/ui/components/reservations/saveReservation'
import { dbQuery, dbRun } from '@/ui/core/database'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import { readOfferedDishes } from '@/ui/lib/tables/addDishes'
import { DEPOSIT_METHODS, holdsDeposit } from '@/ui/lib/tables/deposits'
import { isActive, readReservations, type ListedReservation } from '@/ui/lib/tables/reservations'
import { RETURN_REASONS } from '@/ui/lib/tables/returnDish'
import { readSplittableLines } from '@/ui/lib/tables/split'
import { readTables } from '@/ui/lib/tables/table'
import { readOpenOrders } from '@/ui/lib/tables/tableOrders'
import { reconcileTableStatuses } from '@/ui/lib/tables/tableStatus'
import { TableStatus } from '@/ui/lib/tableState'
import * as reservations from '@/ui/pages/reservations/reservationActions'
import { checkInFromMap, expireOverdueReservations } from '@/ui/pages/tables/arrivals'
import * as orders from '@/ui/pages/tables/orderActions'
import { runDailyOrderSweep } from '@/ui/pages/tables/orderSweep'
import { startTableCheckout } from '@/ui/pages/tables/tableCheckout'
import { checkOut } from './cashierSteps'
import { anyDish, anyPart, anyParts, anyQuantity, favourDeposits, type Step } from './step'
import type { Store } from './store'

const { FREE, OCCUPIED, RESERVED } = TableStatus

const tablesThatAre = async (...statuses: number[]) =>
  (await readTables(dbQuery)).filter(({ status }) => statuses.includes(status))

async function anyTableOrder(store: Store) {
  // Orders without a table are left out, which is what allows `returnDish` to assert `table_id!`.
  const seated = (await readOpenOrders(dbQuery)).filter(({ table_id }) => table_id !== null)
  return store.dice.pick(favourDeposits(store, seated))
}

export const addDishes: Step = async (store) => {
  const order = await anyTableOrder(store)
  if (!order) return
  const dish = anyDish(store)
  const lines = [dishLine(dish, { quantity: anyQuantity(store.dice, dish) })]
  // Read now and not in `confirm`, so the submission is judged with the dishes that were on offer
  // when the dialog opened.
  const offered = await readOfferedDishes(dbQuery)
  return { confirm: () => orders.submitAddDishes({}, order.order_no, lines, offered) }
}

export const returnDish: Step = async (store) => {
  const order = await anyTableOrder(store)
  // Without an order `line` is undefined as well, so the one check below covers a missing order
  // and an empty table.
  const line = order && store.dice.pick(await readSplittableLines(dbQuery, order.table_id!))
  if (!line) return
  const wanted = { ...anyPart(store.dice, line), reason: RETURN_REASONS[0], remark: '' }
  return { confirm: () => orders.submitDishRefund(wanted) }
}

export const transfer: Step = async ({ dice }) => {
  const source = dice.pick(await tablesThatAre(OCCUPIED))
  const target = dice.pick(await tablesThatAre(FREE))
  // With no occupied or no free table the function falls through to undefined, and there is no
  // dialog.
  if (source && target) return { confirm: () => orders.submitTransferTable(source, target, '') }
}

export const merge: Step = async ({ dice }) => {
  const occupied = await tablesThatAre(OCCUPIED)
  const target = dice.pick(occupied)
  // Comparing objects works because target and sources come from the same read. With one occupied
  // table, or when the dice leave out all the others, nothing is merged.
  const sources = occupied.filter((table) => table !== target && dice.chance(0.5))
  if (sources.length) return { confirm: () => orders.submitMergeTables(target, sources) }
}

export const split: Step = async ({ dice }) => {
  const source = dice.pick(await tablesThatAre(OCCUPIED))
  if (!source) return
  // This is a second read with new objects, so the source must be excluded by id. The target may
  // be free or already occupied.
  const others = (await tablesThatAre(FREE, OCCUPIED)).filter(({ id }) => id !== source.id)
  const target = dice.pick(others)
  const moves = anyParts(dice, await readSplittableLines(dbQuery, source.id))
  if (!target || !moves.length) return
  return { confirm: () => orders.submitSplitTable(source, target, moves) }
}

export const payAtTable: Step = async (store) => {
  const order = await anyTableOrder(store)
  // The checkout starts while the step is prepared, before any `confirm`; without a request there
  // is no dialog.
  const request = order && (await startTableCheckout(order.order_no))
  if (request) return checkOut(store, request)
}

/** With what the map clears away: the orders of earlier days, and guests who never came. */
export const loadMap: Step = async () => ({
  // Reports success once all three have run in turn, whatever they found to clear; only an error
  // stops it.
  async confirm() {
    await runDailyOrderSweep()
    await reconcileTableStatuses(dbRun)
    await expireOverdueReservations()
    return true
  },
})

export const reserve: Step = async ({ dice }) => {
  // Reserved tables are included, so one table can collect several bookings.
  const table = dice.pick(await tablesThatAre(FREE, RESERVED))
  if (!table) return
  // Endings 1 to 3 are the phones of the members in the fittings, 4 and 5 belong to none of them.
  // The time lies 5 to 90 minutes ahead, and a deposit of 0 is possible. No money is noted here,
  // as a deposit is collected in a step of its own.
  const booking = {
    table_id: table.id,
    phone: `1380000000${dice.between(1, 5)}`,
    customer_name: '客人',
    reservation_time: formatLocalDateTime(new Date(Date.now() + dice.between(5, 90) * 60_000)),
    people_count: dice.between(1, 4),
    deposit: dice.pick([0, 20, 50, 66.6, 300]),
    remark: '',
  }
  return { confirm: () => addReservation(booking, table.number, false) }
}

const anyReservation = async ({ dice }: Store, offers: (row: ListedReservation) => boolean) =>
  dice.pick((await readReservations(dbQuery)).filter(offers))

/**
 * A deposit of 0 owes nothing, and any paid mark other than 0 or null ends the debt.
 */
const owesDeposit = (row: ListedReservation) => isActive(row) && !!row.deposit && !row.deposit_paid

export const collectDeposit: Step = async (store) => {
  const row = await anyReservation(store, owesDeposit)
  if (!row) return
  const method = store.dice.pick(['cash', ...Object.keys(DEPOSIT_METHODS)])
  return {
    confirm: () => reservations.collectDeposit(row, method),
    settle: () => store.money.collectDeposit(row.id, { fen: toFen(row.deposit), method }),
  }
}

export const refundDeposit: Step = async (store) => {
  // A deposit whose guests already have an open order is not offered for refund here.
  const row = await anyReservation(store, (row) => holdsDeposit(row) && !row.has_open_order)
  if (!row) return
  return {
    confirm: () => reservations.refundDeposit(row),
    settle: () => store.money.returnDeposit(row.id),
  }
}

export const cancelReservation: Step = async (store) => {
  const row = await anyReservation(store, isActive)
  if (!row) return
  return {
    confirm: () => reservations.cancelReservation(row),
    // Any active reservation can be cancelled, with or without a paid deposit, so `returnDeposit`
    // must cope with one that never collected any.
    settle: () => store.money.returnDeposit(row.id),
  }
}

export const arrive: Step = async (store) => {
  const row = await anyReservation(store, (row) => isActive(row) && !owesDeposit(row))
  // Without a row no id matches, so one check covers both a missing reservation and a table that
  // is occupied.
  const table = (await tablesThatAre(FREE, RESERVED)).find(({ id }) => id === row?.table_id)
  if (!table) return
  return {
    async confirm() {
      await checkInFromMap(table)
      // `checkInFromMap` gives no result that is used here; success is read from the last message
      // told to the user. With no message at all this is false.
      return !!store.told.at(-1)?.startsWith('已到店开台')
    },
  }
}
