import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { GuardedStatement, QueryRows, SqlParams } from '@/common/sql'

export interface FeeRecord {
  fee_config_id: Id | null
  fee_name: string
  /** "fixed", "percentage" or "per_guest". */
  fee_type: string
  /** Yuan. */
  amount: number
  /** What the fee was computed on: the subtotal, the guests, or 0. */
  base_amount: number
  /** The configured yuan or percentage, frozen with the order. */
  config_amount: number | null
}

export interface FeeBasis {
  /** Yuan. */
  subtotal?: number
  orderType?: string
  peopleCount?: number
}

type FeeRule = Omit<FeeRecord, 'amount' | 'base_amount' | 'config_amount'> & {
  config_amount: number
}

interface OrderFeeRow {
  status: string
  has_combo: number
  row_id: Id | null
  fee_config_id: Id | null
  fee_name: string
  fee_type: string
  amount: number
  base_amount: number | null
  config_amount: number | null
}

function chargeFee(rule: FeeRule, subtotal: number, peopleCount: number): FeeRecord {
  const configured = Number(rule.config_amount)
  const [amount, base] =
    rule.fee_type === 'fixed'
      ? [configured, 0]
      : rule.fee_type === 'percentage'
        ? [(subtotal * configured) / 100, roundTo(subtotal)]
        : rule.fee_type === 'per_guest'
          ? [configured * peopleCount, peopleCount]
          : [0, 0]
  return { ...rule, amount: roundTo(amount), base_amount: base }
}

/** The fees that the present configurations put on an order. */
export async function computeAdditionalFees(
  query: QueryRows,
  { subtotal = 0, orderType = 'dine_in', peopleCount = 1 }: FeeBasis,
): Promise<FeeRecord[]> {
  const reply = await query<FeeRule>(
    `SELECT id AS fee_config_id, name AS fee_name, fee_type, amount AS config_amount
     FROM additional_fee_configs
     WHERE enabled = 1 AND apply_to IN ('all', ?)
     ORDER BY sort, id`,
    [orderType],
  )
  return (reply.data ?? []).map((rule) => chargeFee(rule, subtotal, peopleCount))
}

/** A closed order's fee without a frozen rate: a percentage follows the subtotal, others stand. */
function keepFee(row: OrderFeeRow, subtotal: number): FeeRecord {
  const { fee_config_id, fee_name, fee_type, config_amount } = row
  const base = Number(row.base_amount ?? 0)
  const follows = fee_type === 'percentage' && base > 0
  return {
    fee_config_id,
    fee_name,
    fee_type,
    amount: roundTo(follows ? (subtotal * row.amount) / base : row.amount),
    base_amount: follows ? subtotal : base,
    config_amount,
  }
}

/**
 * The fees of a stored order, at the rates frozen when it was placed. An open order without any
 * takes the present configurations, unless it was placed with a combo, which carries no fees.
 */
export async function computeOrderAdditionalFees(
  query: QueryRows,
  { orderNo, ...basis }: FeeBasis & { orderNo?: string | null },
): Promise<FeeRecord[]> {
  const { subtotal = 0, peopleCount = 1 } = basis
  const reply = orderNo
    ? await query<OrderFeeRow>(
        `SELECT o.status, f.id AS row_id, f.fee_config_id, f.fee_name, f.fee_type, f.amount,
                f.base_amount, f.config_amount,
                EXISTS (SELECT 1 FROM order_items i
                        WHERE i.order_id = o.id AND i.combo_id IS NOT NULL) AS has_combo
         FROM orders o LEFT JOIN order_additional_fees f ON f.order_no = o.order_no
         WHERE o.order_no = ?
         ORDER BY f.id`,
        [orderNo],
      )
    : null
  const rows = reply?.data ?? []
  const order = rows[0]
  if (!order) return computeAdditionalFees(query, basis)

  const closed = order.status !== 'pending' && order.status !== 'confirmed'
  const fees = rows
    .filter((row) => row.row_id != null)
    .flatMap((row) => {
      const { fee_config_id, fee_name, fee_type, config_amount } = row
      if (config_amount != null) {
        const rule = { fee_config_id, fee_name, fee_type, config_amount }
        return [chargeFee(rule, subtotal, peopleCount)]
      }
      return closed ? [keepFee(row, subtotal)] : []
    })
  return fees.length || closed || order.has_combo ? fees : computeAdditionalFees(query, basis)
}

/** Writes an order's fees; a configuration's row keeps the rate with which it was first written. */
export function buildFeeUpsertSqls({
  orderIdSql,
  orderIdParams = [],
  orderNo,
  feeList,
}: {
  /** SQL of the calling code that yields the order's id. */
  orderIdSql: string
  orderIdParams?: SqlParams
  orderNo: string
  feeList?: FeeRecord[] | null
}): GuardedStatement[] {
  return (feeList ?? []).map((fee) => ({
    sql: `INSERT INTO order_additional_fees
            (order_id, order_no, fee_config_id, fee_name, fee_type, amount, base_amount, config_amount)
          VALUES (${orderIdSql}, ?, ?, ?, ?, ?, ?, ?)${
            fee.fee_config_id == null
              ? ''
              : `
          ON CONFLICT (order_no, fee_config_id)
          DO UPDATE SET amount = excluded.amount, base_amount = excluded.base_amount`
          }`,
    params: [
      ...orderIdParams,
      orderNo,
      fee.fee_config_id ?? null,
      fee.fee_name,
      fee.fee_type,
      fee.amount,
      fee.base_amount ?? 0,
      fee.config_amount ?? null,
    ],
  }))
}

export const sumFees = (fees?: Pick<FeeRecord, 'amount'>[] | null): number =>
  (fees ?? []).reduce((sum, fee) => sum + Number(fee.amount ?? 0), 0)
