import type { QueryRows } from '@/common/sql'
import { readRows } from './read'
import { insertInto, type SqlExpression, type SqlRow } from './sql'
import { forgetUnfinished, noteUnfinished, readUnfinished } from './unfinishedWork'

/** A payment row's number is its own key: booking the same movement again changes nothing. */
export const insertPayment = (
  no: string | SqlExpression,
  row: SqlRow,
  { sql, params }: SqlExpression = { sql: 'WHERE true' },
) =>
  insertInto(
    'payment_transactions',
    { transaction_no: no, out_trade_no: no, status: 'success', ...row },
    { sql: `${sql} ON CONFLICT (transaction_no) DO NOTHING`, params },
  )

/** Other writers keep plain text in `extra_data`, on which the JSON functions would fail. */
export const noteSql = (key: string) => `IIF(json_valid(extra_data), extra_data ->> '${key}', NULL)`

/** What guests have paid online in the last days, and neither a sale nor a person has settled. */
const unbookedSql = `
     FROM online_payment_orders
     WHERE status = 'success' AND is_settled = 0 AND created_at >= datetime('now', '-3 days')
       AND order_no NOT IN (
         SELECT ${noteSql('out_trade_no')} FROM payment_transactions
         WHERE pay_time >= datetime('now', 'localtime', '-4 days')
           AND ${noteSql('out_trade_no')} IS NOT NULL)`

export const readUnbookedPayments = (query: QueryRows) =>
  readRows<{ outTradeNo: string; platformOrderNo: string; amount: number }>(
    query,
    `SELECT order_no AS outTradeNo, platform_order_no AS platformOrderNo, amount ${unbookedSql}`,
  )

/** A payment code's charge under way. */
export interface Charge {
  outTradeNo: string
  /** Of the sale that it is to pay for. */
  orderNo: string
  amount: number
}

export const noteCharge = ({ outTradeNo, ...sale }: Charge) =>
  noteUnfinished('pay_code', outTradeNo, JSON.stringify(sale))

export const forgetCharge = (outTradeNo: string) => forgetUnfinished('pay_code', outTradeNo)

/** A charge is done with once it has failed or its payment is settled. */
export const forgetEndedCharges = {
  sql: `DELETE FROM unfinished_work WHERE kind = 'pay_code'
          AND EXISTS (SELECT 1 FROM online_payment_orders WHERE order_no = key AND status <> 'pending')
          AND key NOT IN (SELECT order_no ${unbookedSql})`,
}

export const readUnfinishedCharges = async (query: QueryRows): Promise<Charge[]> =>
  (await readUnfinished(query, 'pay_code')).map(({ key, note }) => ({
    outTradeNo: key,
    ...JSON.parse(note!),
  }))

export const settleUnbooked = (outTradeNo: string) => ({
  sql: 'UPDATE online_payment_orders SET is_settled = 1 WHERE order_no = ?',
  params: [outTradeNo],
})
