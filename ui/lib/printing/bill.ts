import { fenText, toFen, toYuan, yuanText } from '@/common/money'
import { computeItemsOriginalFen } from '@/ui/lib/orders/orderAmounts'
import { payMethodLabel } from '@/ui/lib/payMethods'
import type { PrintedFee, PrintedLine, PrintedOrder } from './documents'

export interface TotalRow {
  label: string
  text: string
}

/** What the guest pays for, as every kind of printer lays it out. */
interface Bill {
  /** With the amounts that add up to the first total: after a line's own discount, 0 for a gift. */
  lines: PrintedLine[]
  fees: PrintedFee[]
  /** From the dishes to what is paid, which is the last. */
  totals: TotalRow[]
  /** Whether the order's discount was given, and not a promotion in its place. */
  isDiscounted: boolean
  /** Empty when nothing was paid, or not yet. */
  payMethod: string
}

const isPaid = ({ status }: PrintedOrder): boolean =>
  ['completed', 'partial_refunded', 'refunded'].includes(status ?? 'completed')

const sumFen = (rows: { amount: number }[]): number =>
  rows.reduce((sum, { amount }) => sum + toFen(amount), 0)

const printedFen = (line: PrintedLine): number =>
  computeItemsOriginalFen([{ ...line, price: line.price ?? 0 }])

/** An order that was emptied, but for a gift, and paid back still has its room's fee on record. */
function feesOf({ fees = [], service_fee, final_amount }: PrintedOrder, lines: PrintedLine[]) {
  if (!final_amount && !lines.some(({ subtotal }) => subtotal)) return []
  const amount = Number(service_fee)
  return amount > 0 ? [...fees, { fee_name: '服务费', amount }] : fees
}

function discountLabel({ discount_rate }: PrintedOrder): string {
  const rate = Number(discount_rate)
  return rate > 0 && rate < 10 ? `折扣（${rate}折）` : '折扣'
}

/**
 * The bill of an order with its lines, but for returned ones. Its totals always add up: what no row
 * explains is one of its own.
 */
export function composeBill(order: PrintedOrder, sold: PrintedLine[], namesDiscount = true): Bill {
  const lines = sold.map((line) => ({ ...line, subtotal: toYuan(printedFen(line)) }))
  const fees = feesOf(order, lines)
  const originalFen = sumFen(lines.map(({ subtotal }) => ({ amount: subtotal })))
  const finalFen = toFen(order.final_amount)

  let unexplained = originalFen + sumFen(fees) - finalFen
  function takeOff(label: string, fen: number): TotalRow[] {
    const taken = Math.min(fen, unexplained)
    if (taken <= 0) return []
    unexplained -= taken
    return [{ label, text: `-${fenText(taken)}` }]
  }
  const takenLast = [
    ...takeOff('抹零', toFen(order.wipe_zero_amount)),
    ...takeOff('积分抵扣', toFen(order.points_deduction_amount)),
  ]

  // The order's discount and its promotions are stored also when they were not given. They are
  // named when they explain the rest, but for the fen by which each line is rounded.
  const { promotions = [] } = order
  const discountFen = toFen(order.discount_amount)
  const explains = (fen: number) => Math.abs(unexplained - fen) <= lines.length
  const isDiscounted = discountFen > 0 && explains(sumFen(promotions) + discountFen)
  const given = isDiscounted || explains(sumFen(promotions)) ? promotions : []
  const reductions = given.flatMap(({ name, amount }) => takeOff(name, toFen(amount)))
  const restLabel = isDiscounted && namesDiscount ? discountLabel(order) : '优惠'
  reductions.push(...takeOff(restLabel, unexplained))

  const depositFen = Math.min(toFen(order.deposit), finalFen)
  const dueFen = finalFen - depositFen
  const paid = isPaid(order)
  const byDepositAlone = depositFen > 0 && dueFen === 0
  return {
    lines,
    fees,
    totals: [
      { label: '原价', text: fenText(originalFen) },
      ...reductions,
      ...(order.full_gift ? [{ label: `满赠活动（${order.full_gift}）`, text: yuanText(0) }] : []),
      ...fees.map(({ fee_name, amount }) => ({ label: fee_name, text: `+${yuanText(amount)}` })),
      ...(unexplained < 0 ? [{ label: '调整', text: `+${fenText(-unexplained)}` }] : []),
      ...takenLast,
      ...(depositFen > 0 ? [{ label: '押金抵扣', text: `-${fenText(depositFen)}` }] : []),
      { label: paid ? '实付' : '应付', text: fenText(dueFen) },
    ],
    isDiscounted,
    payMethod:
      paid && !byDepositAlone ? payMethodLabel(order.pay_method || order.payment_method) : '',
  }
}
