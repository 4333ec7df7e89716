import { feeApplies, feeConfigsSql, feeOf } from '@/common/fees'
import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { GuardedStatement, QueryRows, SqlParams } from '@/common/sql'
import { readRow, readRows } from '@/ui/lib/read'
import { isOpenSql } from '@/ui/lib/sql'
import { isRoom, type CartTable } from './cartTable'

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

interface FeeBasis {
  /** Yuan. */
  subtotal?: number
  orderType?: string
  peopleCount?: number
}

/** A rate: that of a configuration, or one that was frozen with an order. */
export type FeeRule = Omit<FeeRecord, 'amount' | 'base_amount' | 'config_amount'> & {
  config_amount: number
}

export interface FeeConfig extends FeeRule {
  /** "all", "dine_in" or "takeout". */
  apply_to: string
}

/** The whole row of a configuration, as the settings edit it. */
export interface StoredFeeConfig {
  id: Id
  name: string
  fee_type: string
  amount: number
  apply_to: string
  description: string | null
  enabled: number
  server_id: Id | null
}

export const readStoredFeeConfigs = (query: QueryRows) =>
  readRows<StoredFeeConfig>(query, 'SELECT * FROM additional_fee_configs ORDER BY sort, id')

function chargeFee(rule: FeeRule, { subtotal = 0, peopleCount = 1 }: FeeBasis): FeeRecord {
  const { fee_config_id, fee_name, fee_type, config_amount } = rule
  const [amount, base] = feeOf(fee_type, Number(config_amount), subtotal, peopleCount)
  return {
    fee_config_id,
    fee_name,
    fee_type,
    amount: roundTo(amount),
    base_amount: base,
    config_amount,
  }
}

/** Rates that were frozen with the order decide alone; without any, the configurations do. */
export const feeRules = (
  configs: FeeConfig[],
  orderType = 'dine_in',
  frozen: FeeRule[] = [],
): FeeRule[] => (frozen.length ? frozen : configs.filter((config) => feeApplies(config, orderType)))

export const chargeFees = (rules: FeeRule[], basis: FeeBasis): FeeRecord[] =>
  rules.map((rule) => chargeFee(rule, basis))

export const readFeeConfigs = (query: QueryRows): Promise<FeeConfig[]> =>
  readRows(query, feeConfigsSql)

export const readStoredFees = (query: QueryRows, orderNo: string): Promise<FeeRecord[]> =>
  readRows(
    query,
    `SELECT fee_config_id, fee_name, fee_type, amount, base_amount, config_amount
     FROM order_additional_fees WHERE order_no = ? ORDER BY id`,
    [orderNo],
  )

const isFrozen = (fee: FeeRecord): fee is FeeRecord & FeeRule => fee.config_amount != null

export const readFrozenFees = async (query: QueryRows, orderNo: string): Promise<FeeRule[]> =>
  (await readStoredFees(query, orderNo)).filter(isFrozen)

/** The fees that the present configurations put on an order. */
export const computeAdditionalFees = async (
  query: QueryRows,
  basis: FeeBasis,
): Promise<FeeRecord[]> => chargeFees(feeRules(await readFeeConfigs(query), basis.orderType), basis)

/** A closed order's fee without a frozen rate: a percentage follows the subtotal, others stand. */
function keepFee(fee: FeeRecord, { subtotal = 0 }: FeeBasis): FeeRecord {
  const base = Number(fee.base_amount ?? 0)
  const follows = fee.fee_type === 'percentage' && base > 0
  return {
    ...fee,
    amount: roundTo(follows ? (subtotal * fee.amount) / base : fee.amount),
    base_amount: follows ? subtotal : base,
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
  if (!orderNo) return computeAdditionalFees(query, basis)
  const [order, stored] = await Promise.all([
    readRow<{ is_open: number; has_combo: number }>(
      query,
      `SELECT ${isOpenSql} AS is_open,
              EXISTS (SELECT 1 FROM order_items i
                      WHERE i.order_no = o.order_no AND i.combo_id IS NOT NULL) AS has_combo
       FROM orders o WHERE order_no = ?`,
      [orderNo],
    ),
    readStoredFees(query, orderNo),
  ])
  if (order && !order.is_open) {
    return stored.map((fee) => (isFrozen(fee) ? chargeFee(fee, basis) : keepFee(fee, basis)))
  }
  const configs = order?.has_combo ? [] : await readFeeConfigs(query)
  return chargeFees(feeRules(configs, basis.orderType, stored.filter(isFrozen)), basis)
}

/**
 * Writes an order's fees; a configuration's row keeps the rate with which it was first written, but
 * for one that the guests are spared from now on.
 */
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
          DO UPDATE SET amount = excluded.amount, base_amount = excluded.base_amount,
            config_amount = IIF(excluded.config_amount = 0, 0, config_amount)`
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

/** In yuan, for dishes that cost this much after all reductions. No combo is charged with one. */
export function roomFee(
  table: CartTable | null | undefined,
  hasCombo: boolean,
  dishes: number,
): number {
  if (!table || hasCombo || !isRoom(table) || table.service_fee_enabled !== 1) return 0
  const fee = Number(table.service_fee ?? 0)
  return table.service_fee_type === 'percentage' ? (Math.max(0, dishes) * fee) / 100 : fee
}
