import type { QueryRows } from '@/common/sql'
import { hasCombo } from '@/ui/lib/orders/cartLine'
import { isRoom, type CartTable } from '@/ui/lib/orders/cartTable'
import { feeRules, readFeeConfigs, readFrozenFees, type FeeRule } from '@/ui/lib/orders/fees'
import { isUnreturned, readOrderLines, type StoredLine } from '@/ui/lib/orders/openOrder'
import { readRow } from '@/ui/lib/read'
import type { AmountOrder } from './orderAmounts'

/** What an order pays besides its dishes, at the rates that hold for it. */
export interface Charges {
  table: CartTable | null
  fees: FeeRule[]
}

export const hasFixedFee = (table: CartTable): boolean =>
  isRoom(table) && table.service_fee_enabled === 1 && table.service_fee_type !== 'percentage'

const isFixed = ({ fee_type }: FeeRule): boolean => fee_type !== 'percentage'

export const withoutFixedFee = (table: CartTable): CartTable =>
  hasFixedFee(table) ? { ...table, service_fee: 0 } : table

/**
 * A party pays fixed fees and those per guest once. Its further orders hold them as 0, so that they
 * stay away whatever becomes of the order.
 */
export const ofFurtherOrder = ({ table, fees }: Charges): Charges => ({
  table: table && withoutFixedFee(table),
  fees: fees.map((rule) => (isFixed(rule) ? { ...rule, config_amount: 0 } : rule)),
})

/** The table as its stored order pays for it: without a fixed fee that it was not charged. */
export function chargedTable(
  table: CartTable | null,
  { service_fee }: Pick<AmountOrder, 'service_fee'>,
  lines: StoredLine[],
): CartTable | null {
  // Guests who reserved have ordered nothing yet, and a combo only puts the fee off while it is there.
  const wasCharged =
    !lines.length || hasCombo(lines.filter(isUnreturned)) || Number(service_fee) > 0
  return table && !wasCharged ? withoutFixedFee(table) : table
}

/** Those that hold for its dishes also while a combo keeps them away: it may leave the order. */
export async function readCharges(query: QueryRows, order: AmountOrder): Promise<Charges> {
  const [table, lines, configs, frozen] = await Promise.all([
    readRow<CartTable>(query, 'SELECT * FROM tables WHERE id = ?', [order.table_id ?? null]),
    readOrderLines(query, order.order_no),
    readFeeConfigs(query),
    readFrozenFees(query, order.order_no),
  ])
  return {
    table: chargedTable(table ?? null, order, lines),
    fees: feeRules(configs, order.table_id === null ? 'takeout' : 'dine_in', frozen),
  }
}

const paysRoom = (table: CartTable | null): boolean =>
  !!table && hasFixedFee(table) && Number(table.service_fee) > 0

const paysFees = (fees: FeeRule[]): boolean =>
  fees.some((rule) => isFixed(rule) && rule.config_amount > 0)

/**
 * An order that ends hands its fixed fees on with its dishes, unless the other has its own.
 * `table` is that of the other, at its full fee.
 */
export function takeOver(own: Charges, ended: Charges, table: CartTable | null): Charges {
  const handedOn = paysFees(own.fees) ? [] : ended.fees.filter(isFixed)
  const kept = own.fees.filter(
    ({ fee_config_id }) => !handedOn.some((rule) => rule.fee_config_id === fee_config_id),
  )
  return { table: paysRoom(ended.table) ? table : own.table, fees: [...kept, ...handedOn] }
}
