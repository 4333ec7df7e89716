/*
 * Checks after a step that the application's books agree with what the store has noted
 * independently. One side comes from the application's shift, reports, prices or tables, the other
 * mostly from `money` and the opening stock. Amounts are compared in fen, except for member
 * balances, which must match exactly as stored. The checks run one after another, and the first
 * that fails throws, so the later ones are not reached.
 */
import { expect } from 'vitest'
import type { Id } from '@/common/id'
import { roundQuantity, toFen } from '@/common/money'
import { formatLocalDateTime, getTodayLocalDate } from '@/common/time'
import { dbQuery } from '@/ui/core/database'
import { emptyCart, type CartState } from '@/ui/lib/cart/cart'
import { readResumedOrder } from '@/ui/lib/cart/resumedOrder'
import { resumeOrder } from '@/ui/lib/cart/storedCart'
import type { StoredMoney } from '@/ui/lib/members/balance'
import { newestLedgerRowsSql, type LedgerRow } from '@/ui/lib/members/ledger'
import { hasCombo } from '@/ui/lib/orders/cartLine'
import { readFeeConfigs } from '@/ui/lib/orders/fees'
import type { OpenOrder } from '@/ui/lib/orders/openOrder'
import { priceCart } from '@/ui/lib/pricing/priceCart'
import { beginningOf } from '@/ui/lib/pricing/pricedCart'
import { loadAllActivities } from '@/ui/lib/pricing/pricingRules'
import { queryRevenueSummary } from '@/ui/lib/reports/revenue'
import { isOpenSql } from '@/ui/lib/sql'
import { useShift } from '@/ui/pages/cashier/useShift'
import { dishesPayBackWhatTheyCost } from './returns'
import type { Store } from './store'

/**
 * The turnover is summed from this day until today, so no sale noted in `money` may lie before it.
 */
export const firstDay = '2026-02-27'

async function drawerExpectsItsCash({ money }: Store) {
  const shift = useShift(() => {})
  // The expected cash is read once, so loading has to be finished by then.
  await shift.load()
  expect(toFen(shift.expected.value), 'the cash that the drawer expects').toBe(money.drawer)
}

async function turnoverIsTakingsLessRefunds({ money }: Store) {
  const { netAmount } = await queryRevenueSummary(dbQuery, [firstDay, getTodayLocalDate()])
  // Only sold orders count. A deposit enters with the part that went into a bill, and a recharge
  // not at all: 10000 taken and 3000 refunded leave 7000.
  const kept = [...money.orders.values()].reduce(
    (sum, { took, refunded }) => sum + took - refunded,
    0,
  )
  expect(toFen(netAmount), 'the turnover of all days').toBe(kept)
}

function noOrderRefundsMoreThanItTook({ money, rows }: Store) {
  // A refund row adds nothing to what was taken. An order with 70 paid, a deposit of 30 applied
  // and 30 refunded gives 100 and 30.
  const booked = rows<{ order_no: string; took: number; refunded: number }>(
    `SELECT order_no, TOTAL(IIF(trade_type = 'refund', 0, amount)) AS took,
            TOTAL(refund_amount) AS refunded
     FROM payment_transactions WHERE trade_type IN ('pay', 'deposit_apply', 'refund') GROUP BY 1`,
  )
  // An order that `money` does not know has no `inFact` and so counts as wrong. The reverse, a
  // sale without any booking, shows only in the count below.
  const wrong = booked
    .map((order) => ({ ...order, inFact: money.orders.get(order.order_no) }))
    .filter(
      ({ took, refunded, inFact }) =>
        toFen(took) !== inFact?.took ||
        toFen(refunded) !== inFact.refunded ||
        inFact.refunded > inFact.took,
    )
  expect(wrong, 'orders that took or refunded something else, or too much').toEqual([])
  expect(booked.length, 'the paid orders').toBe(money.orders.size)
}

function noMethodPaysBackMoreThanItTook({ money }: Store) {
  // Of 10000 taken, 7000 by card and 3000 as deposit, returned dishes worth 8000 would leave -1000
  // by card: part of the deposit would have gone to the card.
  const wrong = [...money.orders].filter(([, { left }]) => left < 0)
  expect(wrong, 'orders whose deposit went back another way than it came').toEqual([])
}

function balancesAddUp({ money, db, rows }: Store) {
  for (const member of rows<StoredMoney & { id: Id }>('SELECT * FROM members')) {
    const { principal, gift } = money.accountOf(member.id)
    // A member without ledger rows counts as 0, like the empty account that `accountOf` creates
    // for a member without movements.
    const ledger = db.prepare(newestLedgerRowsSql).get<LedgerRow>(member.id)
    // Unrounded: a stored 0.30000000000000004 is a fault.
    expect(
      [member.balance_principal, member.balance_gift, member.balance, ledger?.balance ?? 0],
      `principal, gift money, balance and ledger of member ${member.id}`,
    ).toEqual([principal, gift, principal + gift, principal + gift].map((fen) => fen / 100))
    // Both sides can agree on an overdrawn account, since `money` notes a payment without asking
    // whether it is covered.
    expect(Math.min(principal, gift), `the money of member ${member.id}`).toBeGreaterThanOrEqual(0)
  }
}

function stockFollowsItsTrail({ openingStock, rows }: Store) {
  const dishes = rows<{ name: string; stock: number; trail: number }>(
    `SELECT name, stock,
            (SELECT TOTAL(adjust_amount) FROM stock_adjustments WHERE dish_id = d.id) AS trail
     FROM dishes d ORDER BY id`,
  )
  // A stock of 17 with a trail of -3 must give the opening 20. Adding 0 turns a -0 into 0, which
  // `toEqual` would tell apart. The list is compared by position, so the query's order matters.
  expect(
    dishes.map(({ name, stock, trail }) => ({ name, stock: roundQuantity(stock - trail) + 0 })),
    'the stock less its trail',
  ).toEqual(openingStock)
}

function occupiedTablesHaveOrders({ rows }: Store) {
  const deserted = rows(
    `SELECT id FROM tables t WHERE status = 1 AND NOT EXISTS (
       SELECT 1 FROM orders WHERE table_id = t.id AND status IN ('pending', 'confirmed'))`,
  )
  expect(deserted, 'occupied tables without an open order').toEqual([])
}

/** A few fen, since the cashier rounds once and a stored order line by line. */
const ROUNDING = 5

/**
 * Of the orders that the last step changed. Less is asked only where a reduction of the whole order
 * outlived a returned dish, or that of a pair a cheaper portion that joined it.
 */
async function tablesAskWhatTheCashierAsks({ rows, sharesReductions }: Store) {
  // The step's orders are found by their time, within the last three seconds. The check must
  // therefore follow the step closely, and the checks that run before it use up part of that time.
  const changed = rows<OpenOrder>(
    `SELECT * FROM orders WHERE ${isOpenSql} AND updated_at > '${formatLocalDateTime(new Date(Date.now() - 3000))}'`,
  )
  for (const { id, order_no, order_time, final_amount } of changed) {
    const cart = emptyCart()
    resumeOrder(cart, (await readResumedOrder(dbQuery, id))!)
    if (!cart.cartItems.length) continue
    // The activities are read for the time of the order, not for now, since the price was made
    // under those.
    const rules = {
      ...(await loadAllActivities(dbQuery, beginningOf({ orderTime: order_time }))),
      pointsDeductionConfig: { enabled: false, ratio: 100 },
      feeConfigs: await readFeeConfigs(dbQuery),
      seatedTables: [],
    }
    // Positive where the order asks more than the price, negative where it asks less: 58.00
    // against 60.00 gives -200.
    const beyond = (cart: CartState) =>
      toFen(final_amount) - toFen(priceCart(cart, rules).finalAmount)
    const what = `what order ${order_no} costs at ${final_amount}, beyond the price`
    expect(Math.abs(beyond(cart)), `${what} when it is taken back`).toBeLessThanOrEqual(ROUNDING)
    const { cartItems: lines } = cart
    const difference = beyond({ ...cart, told: null })
    // Where a reduction can explain it, only the upper limit holds: -200 passes and 200 fails.
    // Otherwise both fail.
    const mayBeLess = sharesReductions || lines.some((line) => line.discount_rate !== 10)
    expect(
      mayBeLess ? difference : Math.abs(difference),
      `${what} of its dishes in a new cart`,
    ).toBeLessThanOrEqual(ROUNDING)

    // With its combo an order loses what had kept the fees away.
    if (hasCombo(lines)) continue
    // Leaving out a line must not make the bill dearer. If an order of 50.00 cost 53.00 without
    // one dish, the difference of 300 fen would fail. Lines are compared as objects, so of two
    // equal ones only one is left out.
    for (const line of lines) {
      const less = { ...cart, cartItems: lines.filter((each) => each !== line) }
      expect(-beyond(less), `${what}, without ${line.name}`).toBeLessThanOrEqual(ROUNDING)
    }
  }
}

export async function expectBalancedBooks(store: Store) {
  await drawerExpectsItsCash(store)
  await turnoverIsTakingsLessRefunds(store)
  noOrderRefundsMoreThanItTook(store)
  noMethodPaysBackMoreThanItTook(store)
  balancesAddUp(store)
  stockFollowsItsTrail(store)
  occupiedTablesHaveOrders(store)
  await tablesAskWhatTheCashierAsks(store)
  await dishesPayBackWhatTheyCost(store)
}
