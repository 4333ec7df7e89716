import { fenText, toFen, toYuan, yuanText } from '@/common/money'
import type { Attribution } from '@/ui/lib/marketing/promotions'
import { payMethodLabel } from '@/ui/lib/payMethods'
import { computeItemsOriginalFen } from './orderAmounts'

interface BilledFee {
  fee_name: string
  amount: number
}

/** What a deposit held beyond the bill, which goes back to the guest as it came. */
interface DepositExcess {
  amount: number
  /** In words. */
  channel: string
}

export interface BilledOrder {
  /** Left out, the order is paid. */
  status?: string | null
  /** In tenths: 10 is none, 8.8 is 12 % off. */
  discount_rate?: number | null
  original_amount?: number | null
  /** Stored also when a promotion took its place. */
  discount_amount?: number | null
  wipe_zero_amount?: number | null
  points_deduction_amount?: number | null
  service_fee?: number | null
  final_amount?: number | null
  /** All but the room's, which is the service fee. */
  fees?: BilledFee[]
  promotions?: { name: string; amount: number }[]
  full_gift?: string
  /** That of a reservation: held for an order that is open, or applied by its sale. */
  deposit?: number | null
  deposit_excess?: DepositExcess
  /** Paid back beyond the dishes that were returned. */
  refunded_amount?: number | null
  /** Paid back for dishes returned after the payment, which `final_amount` has lost. */
  returned_amount?: number | null
  pay_method?: string | null
  payment_method?: string | null
}

export interface BilledLine {
  quantity: number
  price?: number | null
  /** Yuan before the line's own discount, in tenths; without it price × quantity. */
  subtotal?: number | null
  discount_rate?: number | null
  is_gift?: number | boolean | null
}

export const POINTS_LABEL = '积分抵扣'

export const giftLabel = (gift: string): string => `满赠活动（${gift}）`

const ROOM_FEE = '服务费'

export const excessLabel = ({ channel }: DepositExcess): string => `押金差额退还（${channel}）`

export interface TotalRow {
  label: string
  text: string
}

/** The rows of a bill by what they tell, in their order. */
export interface BillParts {
  original: TotalRow[]
  promotions: TotalRow[]
  /** The order's own discount, or what nothing else explains. */
  discount: TotalRow[]
  gift: TotalRow[]
  fees: TotalRow[]
  /** The room's fee, and what no row explains. */
  charges: TotalRow[]
  wiped: TotalRow[]
  points: TotalRow[]
  /** From the order's own amount to what is paid, or what refunds have left of it. */
  settled: TotalRow[]
}

/** What the guest pays for, as every kind of printer lays it out. */
interface Bill<Line extends BilledLine> {
  /** With the amounts that add up to the first total: after a line's own discount, 0 for a gift. */
  lines: (Line & { subtotal: number })[]
  fees: BilledFee[]
  /** From the dishes to what is paid, or what refunds have left of it, which is the last. */
  totals: TotalRow[]
  parts: BillParts
  /** All that the reductions took off. */
  taken: string
  /** Whether the order's discount was given, and not a promotion in its place. */
  isDiscounted: boolean
  /** Empty when nothing was paid, or not yet. */
  payMethod: string
}

const isPaid = ({ status }: BilledOrder): boolean =>
  ['completed', 'partial_refunded', 'refunded'].includes(status ?? 'completed')

const sumFen = (rows: { amount: number }[]): number =>
  rows.reduce((sum, { amount }) => sum + toFen(amount), 0)

const kinds: Partial<Record<Attribution['activity_type'], string>> = {
  timediscount: '限时折扣',
  secondhalf: '第二份半价',
}

/** A name like "午市" alone tells a guest nothing. */
export function promotionLabel({
  activity_type,
  activity_name: name,
}: Pick<Attribution, 'activity_type' | 'activity_name'>): string {
  const kind = kinds[activity_type]
  return kind && kind !== name ? `${kind} ${name}` : name
}

/** Full reductions that were given together read as one. */
export function joinFullReductions<
  Share extends Pick<Attribution, 'activity_type' | 'activity_name' | 'discount_amount'>,
>(shares: Share[]): Share[] {
  const [first, ...others] = shares.filter(({ activity_type }) => activity_type === 'fullreduce')
  if (!others.length) return shares
  const stacked = [first, ...others]
  const joined = {
    ...first,
    activity_name: stacked.map(({ activity_name }) => activity_name).join(' + '),
    discount_amount: stacked.reduce((sum, { discount_amount }) => sum + discount_amount, 0),
  }
  return shares
    .filter((share) => !others.includes(share))
    .map((share) => (share === first ? joined : share))
}

/** What a sale's shares of its discount bring to the bill, in the cart or as they are stored. */
export const billedPromotions = (
  shares: Pick<Attribution, 'activity_type' | 'activity_name' | 'discount_amount' | 'detail'>[],
): Pick<BilledOrder, 'promotions' | 'full_gift'> => ({
  promotions: joinFullReductions(shares).map((share) => ({
    name: promotionLabel(share),
    amount: share.discount_amount,
  })),
  full_gift: shares
    .find(({ activity_type }) => activity_type === 'fullgift')
    ?.detail?.replace(/^赠品：/, ''),
})

/** In yuan, with the line's own discount; nothing for a gift or a returned dish. */
export const billedAmount = (line: BilledLine): number =>
  toYuan(computeItemsOriginalFen([{ ...line, price: line.price ?? 0 }]))

/** An order that was emptied, but for a gift, and paid back still has its room's fee on record. */
function feesOf({ fees = [], service_fee, final_amount }: BilledOrder, lines: BilledLine[]) {
  if (!final_amount && !lines.some(({ subtotal }) => subtotal)) return []
  const roomFee = { fee_name: ROOM_FEE, amount: Number(service_fee) }
  return [...fees, roomFee].filter(({ amount }) => amount > 0)
}

const feeRow = ({ fee_name, amount }: BilledFee): TotalRow => ({
  label: fee_name,
  text: `+${yuanText(amount)}`,
})

function rateText({ discount_rate }: BilledOrder): string {
  const rate = Number(discount_rate)
  return rate > 0 && rate < 10 ? `${rate}折` : ''
}

/**
 * The bill of an order with its lines, but for returned ones. What no row explains is one of its own,
 * so that its totals add up; what goes back of a deposit stands beside them.
 */
export function composeBill<Line extends BilledLine>(
  order: BilledOrder,
  sold: Line[],
  namesDiscount = true,
): Bill<Line> {
  const lines = sold.map((line) => ({ ...line, subtotal: billedAmount(line) }))
  const fees = feesOf(order, lines)
  const linesFen = sumFen(lines.map(({ subtotal }) => ({ amount: subtotal })))
  // The cashier rounds all of them once, and not each weighed portion.
  const storedFen = toFen(order.original_amount ?? toYuan(linesFen))
  let originalFen = Math.abs(storedFen - linesFen) <= lines.length ? storedFen : linesFen
  const finalFen = toFen(order.final_amount)

  let unexplained = originalFen + sumFen(fees) - finalFen
  function takeOff(label: string, fen: number): TotalRow[] {
    const taken = Math.min(fen, unexplained)
    if (taken <= 0) return []
    unexplained -= taken
    return [{ label, text: `-${fenText(taken)}` }]
  }
  const wiped = takeOff('抹零', toFen(order.wipe_zero_amount))
  const points = takeOff(POINTS_LABEL, toFen(order.points_deduction_amount))

  // The order's discount and its promotions are stored also when they were not given. They are
  // named when they explain the rest, but for the fen by which each line is rounded: these fall on the
  // order's discount, or else on the largest promotion, or else on the price of the dishes.
  const { promotions = [] } = order
  const discountFen = toFen(order.discount_amount)
  const explains = (fen: number) => Math.abs(unexplained - fen) <= lines.length
  if (explains(0) && !discountFen && !sumFen(promotions)) {
    originalFen -= unexplained
    unexplained = 0
  }
  const taken = fenText(Math.max(0, unexplained))
  const isDiscounted = discountFen > 0 && explains(sumFen(promotions) + discountFen)
  const given = (isDiscounted || explains(sumFen(promotions)) ? promotions : []).map(
    ({ name, amount }) => ({ name, fen: toFen(amount) }),
  )
  const [largest] = given.toSorted((a, b) => b.fen - a.fen)
  if (largest?.fen > 0 && !isDiscounted) largest.fen += unexplained - sumFen(promotions)
  const promotionRows = given.flatMap(({ name, fen }) => takeOff(name, fen))
  const rate = rateText(order)
  const discountLabel = rate ? `整单${rate}` : '折扣'
  const discount = takeOff(isDiscounted && namesDiscount ? discountLabel : '优惠', unexplained)

  const returnedFen = toFen(order.returned_amount)
  const refundedFen = toFen(order.refunded_amount)
  // The refund that completes an order gives the deposit back with the rest.
  const depositFen = Math.max(0, Math.min(toFen(order.deposit), finalFen - refundedFen))
  const excessFen = depositFen > 0 || !refundedFen ? toFen(order.deposit_excess?.amount) : 0
  const dueFen = finalFen + returnedFen - depositFen
  const backFen = returnedFen + refundedFen
  const paid = isPaid(order)
  const byDepositAlone = depositFen > 0 && dueFen === 0
  // A fee of the store's own may have the same name.
  const ofRoom = fees.filter((fee) => !order.fees?.includes(fee))
  const parts: BillParts = {
    original: [{ label: '原价', text: fenText(originalFen) }],
    promotions: promotionRows,
    discount,
    gift: order.full_gift ? [{ label: giftLabel(order.full_gift), text: yuanText(0) }] : [],
    fees: fees.filter((fee) => !ofRoom.includes(fee)).map(feeRow),
    charges: [
      ...ofRoom.map(feeRow),
      ...(unexplained < 0 ? [{ label: '调整', text: `+${fenText(-unexplained)}` }] : []),
    ],
    wiped,
    points,
    settled: [
      ...(returnedFen > 0 ? [{ label: '已退菜品', text: `+${fenText(returnedFen)}` }] : []),
      ...(depositFen > 0 ? [{ label: '押金抵扣', text: `-${fenText(depositFen)}` }] : []),
      ...(excessFen > 0
        ? [{ label: excessLabel(order.deposit_excess!), text: fenText(excessFen) }]
        : []),
      { label: paid ? '实付' : '应付', text: fenText(dueFen) },
      ...(backFen > 0
        ? [
            { label: '已退款', text: `-${fenText(backFen)}` },
            { label: '退款后实付', text: fenText(dueFen - backFen) },
          ]
        : []),
    ],
  }
  return {
    lines,
    fees,
    totals: Object.values(parts).flat(),
    parts,
    taken,
    isDiscounted,
    payMethod:
      paid && !byDepositAlone ? payMethodLabel(order.pay_method || order.payment_method) : '',
  }
}

/**
 * The same sums as an order's details have them: with what the reductions took in one, with its rate
 * and 抹零 also when they took nothing, and with its own amount before a deposit and refunds.
 */
export function detailRows(
  order: BilledOrder,
  bill: Bill<BilledLine>,
  amountLabel = isPaid(order) || order.status === 'cancelled' ? '实收金额' : '应收金额',
  noDiscount = '无',
): TotalRow[] {
  const { original, promotions, gift, fees, charges, wiped, points, settled } = bill.parts
  const rate = rateText(order)
  // What nothing explains is the rate beside a promotion, or one that replaced it.
  const otherRate = rate && bill.parts.discount.length ? '-' : noDiscount
  const inOne = (rows: TotalRow[]) => rows.map(({ label, text }) => `${label} ${text}`).join('；')
  const names = inOne([...promotions, ...gift])
  const amount = yuanText(order.final_amount)
  return [
    ...original,
    { label: '折扣', text: bill.isDiscounted && rate ? rate : otherRate },
    { label: '优惠金额', text: `-${bill.taken}${names && `（${names}）`}` },
    ...(fees.length ? [{ label: '附加费', text: inOne(fees).replaceAll(' +¥', ' ¥') }] : []),
    ...charges,
    ...(wiped.length ? wiped : [{ label: '抹零', text: `-${yuanText(0)}` }]),
    ...points,
    { label: amountLabel, text: amount },
    ...settled.filter(({ label, text }) => text !== amount || !/^[实应]付$/.test(label)),
  ]
}
