import { insertInto, type SqlExpression, type SqlRow } from './sql'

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
