import type { Id } from '@/common/id'
import type { GuardedStatement, QueryRows } from '@/common/sql'
import { insertPayment } from '@/ui/lib/payments'
import { readRow, readRows } from '@/ui/lib/read'
import {
  isOpenSql,
  marksFor,
  mustChangeRow,
  updateRows,
  type SqlExpression,
  type SqlRow,
} from '@/ui/lib/sql'
import { isActiveReservationSql } from '@/ui/lib/tableState'

/** The deposit's columns in a row of `table_reservations`. */
export interface Deposit {
  id: Id
  deposit: number | null
  /** A `DepositState`. */
  deposit_paid: number | null
  deposit_pay_method: string | null
}

export const DepositState = {
  NOT_COLLECTED: 0,
  HELD: 1,
  /** At the checkout. */
  APPLIED: 2,
  REFUNDED: 3,
  FORFEITED: 4,
} as const

export const DEPOSIT_METHODS: Record<string, string> = {
  cash: '现金',
  wechat: '微信',
  alipay: '支付宝',
}

/** The way that a deposit came, which is the way that it goes back. */
export const depositChannel = (method: string | null | undefined): string =>
  DEPOSIT_METHODS[method ?? ''] ?? (method || '原渠道')

/** The store has the money, and the guest may still claim it. */
export const holdsDeposit = ({ deposit, deposit_paid }: Deposit): boolean =>
  Number(deposit) > 0 && deposit_paid === DepositState.HELD

export const holdsDepositSql = `deposit > 0 AND deposit_paid = ${DepositState.HELD}`

/** Also once it was refunded, when the booking stands: it can be agreed on and collected anew. */
export const isCollectable = ({ deposit_paid }: Deposit): boolean =>
  !deposit_paid || deposit_paid === DepositState.REFUNDED

export const isCollectableSql = `COALESCE(deposit_paid, 0) IN (${DepositState.NOT_COLLECTED}, ${DepositState.REFUNDED})`

/** The number of a deposit's movement, which a second one of its kind must not share. */
export const depositNumber = (kind: 'DEP' | 'DEPREF', id: Id | null): SqlExpression => {
  const first = `${kind}${id}`
  return {
    sql: `? || (SELECT IIF(COUNT(*), '_' || (COUNT(*) + 1), '') FROM payment_transactions
                WHERE transaction_no = ? OR transaction_no GLOB ?)`,
    params: [first, first, `${first}_*`],
  }
}

/** Changes no row when the deposit is no longer in the state `from`. */
export const moveDeposit = (
  id: Id | null,
  from: keyof typeof DepositState,
  to: keyof typeof DepositState,
) => ({
  sql: `UPDATE table_reservations SET deposit_paid = ${DepositState[to]}
        WHERE id = ? AND deposit_paid = ${DepositState[from]}`,
  params: [id],
})

/** The condition on `table_reservations` for those whose guests have arrived and not yet paid. */
export const hasOpenOrderSql = `id IN (SELECT reservation_id FROM orders
  WHERE ${isOpenSql} AND reservation_id IS NOT NULL)`

/** The one that this order's bill applies. */
export const readOrderDeposit = (query: QueryRows, orderNo: string) =>
  readRow<Deposit>(
    query,
    `SELECT r.id, r.deposit, r.deposit_paid, r.deposit_pay_method
     FROM orders o JOIN table_reservations r ON r.id = o.reservation_id
     WHERE o.order_no = ? AND r.${holdsDepositSql}`,
    [orderNo],
  )

/** Given back by this order's sale. A later refund of the deposit has a number of its own. */
export async function readDepositExcess(query: QueryRows, orderNo: string) {
  const row = await readRow<{ amount: number; pay_method: string | null }>(
    query,
    `SELECT refund_amount AS amount, pay_method FROM payment_transactions
     WHERE order_no = ? AND transaction_no GLOB 'DEPDIFF*'`,
    [orderNo],
  )
  return row && { amount: row.amount, channel: depositChannel(row.pay_method) }
}

export interface SeatedDeposit extends Deposit {
  table_number: string
}

/** Those of these orders' guests; only the bill of their own order applies them. */
export const readSeatedDeposits = (query: QueryRows, orders: { id: Id }[]) =>
  readRows<SeatedDeposit>(
    query,
    `SELECT r.*, t.number AS table_number
     FROM orders o JOIN table_reservations r ON r.id = o.reservation_id JOIN tables t ON t.id = o.table_id
     WHERE o.id IN (${marksFor(orders)}) AND r.${holdsDepositSql}`,
    orders.map(({ id }) => id),
  )

/** Books the deposit that is held, with the amount and the method that its row has at that moment. */
const bookDeposit = (number: string | SqlExpression, id: Id, operatorId: Id | null, row: SqlRow) =>
  insertPayment(
    number,
    {
      order_no: `RESV${id}`,
      pay_method: { sql: `COALESCE(NULLIF(deposit_pay_method, ''), 'cash')` },
      amount: { sql: 'deposit' },
      operator_id: operatorId ?? 1,
      ...row,
    },
    {
      sql: `FROM table_reservations WHERE id = ? AND ${holdsDepositSql}`,
      params: [id],
    },
  )

/** Only the amount that was shown, which is what the guest has handed over. */
export const buildDepositCollectionStatements = (
  { id, deposit }: Deposit,
  method: string,
  operatorId: Id | null,
  now: string,
): GuardedStatement[] => [
  mustChangeRow(
    updateRows(
      'table_reservations',
      {
        deposit_paid: DepositState.HELD,
        deposit_pay_method: method,
        deposit_transaction_no: depositNumber('DEP', id),
      },
      {
        sql: `id = ? AND deposit > 0 AND deposit = ? AND ${isCollectableSql}
              AND (${isActiveReservationSql} OR ${hasOpenOrderSql})`,
        params: [id, deposit],
      },
    ),
    '押金收取失败（可能已收/已过期/无押金），请刷新后重试',
  ),
  bookDeposit(depositNumber('DEP', id), id, operatorId, { trade_type: 'deposit', pay_time: now }),
]

export const buildDepositRefundStatements = (
  { id }: Deposit,
  operatorId: Id | null,
  now: string,
): GuardedStatement[] => [
  bookDeposit(depositNumber('DEPREF', id), id, operatorId, {
    trade_type: 'deposit_refund',
    refund_amount: { sql: 'deposit' },
    refund_no: depositNumber('DEPREF', id),
    refund_time: now,
  }),
  {
    sql: `UPDATE table_reservations SET deposit_paid = ${DepositState.REFUNDED}
          WHERE id = ? AND deposit_paid = ${DepositState.HELD} AND NOT ${hasOpenOrderSql}`,
    params: [id],
    minChanges: 1,
    errorMessage: '押金状态已变化（可能已退/已抵扣/已没收），请刷新后重试',
  },
]

/** Does nothing where no deposit is held. */
export const forfeitDeposit = (
  { id }: Deposit,
  operatorId: Id | null,
  now: string,
): GuardedStatement[] => [
  bookDeposit(`DEPFORF${id}`, id, operatorId, { trade_type: 'deposit_forfeit', pay_time: now }),
  moveDeposit(id, 'HELD', 'FORFEITED'),
]
