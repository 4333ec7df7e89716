import { sameId, type Id } from '@/common/id'
import { formatAmount, roundQuantity, roundTo, toFen } from '@/common/money'
import { attributeDiscount, type DishShare } from '@/ui/lib/marketing/attribution'
import {
  atLeast,
  chainFullReductions,
  couponValue,
  isOpenToPromotions,
  matchFullGift,
  matchMemberDay,
  memberDayScope,
  offTenths,
  secondHalfFinder,
  timeDiscountFinder,
} from '@/ui/lib/marketing/promotionMatches'
import {
  noPromotions,
  type FullReduceActivity,
  type MemberCoupon,
  type MemberDayActivity,
  type PointsDeductionConfig,
  type Promotions,
  type SecondHalfActivity,
  type TimeDiscount,
} from '@/ui/lib/marketing/promotions'
import { areStackable, stackReductions } from '@/ui/lib/marketing/stacking'
import { pointsFor, pointsValue } from '@/ui/lib/members/points'
import { hasCombo, type CartLine } from '@/ui/lib/orders/cartLine'
import { chargeFees, feeRules, roomFee, sumFees, type FeeConfig } from '@/ui/lib/orders/fees'
import { ofFurtherOrder, type Charges } from './charges'
import { beginningOf, guestsOf, type PricedCart } from './pricedCart'

/** What a cart is priced by. */
export interface PricingRules extends Promotions {
  pointsDeductionConfig: PointsDeductionConfig
  feeConfigs: FeeConfig[]
  /** Those with an open order: who orders there again has paid the party's fixed fees with it. */
  seatedTables: Id[]
}

type PricedLine = Pick<CartLine, 'id' | 'category_id' | 'price' | 'quantity' | 'discount_rate'> &
  Parameters<typeof isOpenToPromotions>[0]

const hasOwnDiscount = (line: Pick<CartLine, 'discount_rate'>): boolean =>
  !!line.discount_rate && line.discount_rate < 10

const unitPrice = (line: Pick<CartLine, 'price' | 'discount_rate'>): number =>
  hasOwnDiscount(line) ? (line.price * line.discount_rate!) / 10 : line.price

const lineAmount = (line: PricedLine): number => unitPrice(line) * line.quantity

/** Binary fractions depend on the order of the dishes, and half a fen then falls to either side. */
const exact = (yuan: number): number => roundTo(yuan, 6)

const sumAmounts = (lines: PricedLine[]): number =>
  exact(lines.reduce((sum, line) => sum + lineAmount(line), 0))

/** What the dishes cost before all that is taken off the order. */
export const sumPaid = (lines: PricedLine[]): number =>
  sumAmounts(lines.filter((line) => !line.is_gift))

const offCoefficient = (amount: number, coefficient: number): number =>
  amount * roundTo(1 - coefficient, 6)

export const meetsCouponThreshold = (coupon: MemberCoupon, originalAmount: number): boolean =>
  atLeast(originalAmount, Number(coupon.condition_amount ?? 0))

/** A line's unit price after its own discount, for display. */
export const getItemDiscountedPrice = (line: PricedLine): string => formatAmount(unitPrice(line))

/** The same for all of its units, also of a gift. */
export const getItemSubtotal = (line: PricedLine): string => formatAmount(lineAmount(line))

type TimeDiscountOf = (line: PricedLine) => TimeDiscount | null

/** What a promotion takes off the dishes that it is for. */
interface DishReduction extends DishShare {
  /** The lines that share it, by what they would cost without it. */
  lines: { line: PricedLine; worth: number }[]
}

const sumReductions = (reductions: DishReduction[]): number =>
  reductions.reduce((sum, { amount }) => sum + amount, 0)

function shareByLine(lines: PricedLine[], reductions: DishReduction[]): number[] {
  const shares = new Map<PricedLine, number>()
  for (const { amount, lines: sharing } of reductions) {
    const whole = sharing.reduce((sum, { worth }) => sum + worth, 0) || 1
    for (const { line, worth } of sharing) {
      shares.set(line, (shares.get(line) ?? 0) + (amount * worth) / whole)
    }
  }
  return lines.map((line) => shares.get(line) ?? 0)
}

function shareByActivity(reductions: DishReduction[]): DishShare[] {
  const shares = new Map<string, DishShare>()
  for (const { kind, activity, amount } of reductions) {
    const key = `${kind} ${activity.id}`
    const share = shares.get(key)
    if (share) share.amount += amount
    else shares.set(key, { kind, activity, amount })
  }
  return [...shares.values()]
}

const reduceByTime = (lines: PricedLine[], timeDiscountOf: TimeDiscountOf): DishReduction[] =>
  lines.flatMap((line) => {
    const activity = timeDiscountOf(line)
    if (!activity) return []
    const worth = line.price * line.quantity
    const amount = offCoefficient(worth, activity.discount_rate)
    return [{ kind: 'timediscount', activity, amount, lines: [{ line, worth }] }]
  })

/**
 * Units pair up within one dish, and the cheapest of them get the discount, which takes no more off
 * a unit than its time discount leaves. Which of them it was is of no account: all share it.
 */
function reduceSecondHalves(
  lines: PricedLine[],
  getSecondHalfActivityForDish: (dishId: Id, categoryId: Id | null) => SecondHalfActivity | null,
  timeDiscountOf: TimeDiscountOf,
): DishReduction[] {
  const groups = new Map<string, { activity: SecondHalfActivity; lines: PricedLine[] }>()
  for (const line of lines) {
    const activity = getSecondHalfActivityForDish(line.id, line.category_id)
    if (!activity) continue
    const group = groups.get(String(line.id))
    if (group) group.lines.push(line)
    else groups.set(String(line.id), { activity, lines: [line] })
  }

  return [...groups.values()].flatMap(({ activity, lines }) => {
    const units = lines
      .map((line) => {
        const price = unitPrice(line)
        const left = price * (timeDiscountOf(line)?.discount_rate ?? 1)
        const off = Math.min(left, offCoefficient(price, activity.discount_rate))
        const count = Math.floor(roundQuantity(line.quantity))
        return { line, price, off, count, worth: left * line.quantity }
      })
      .sort((a, b) => a.price - b.price)
    const pairs = Math.floor(units.reduce((sum, { count }) => sum + count, 0) / 2)
    if (!pairs) return []
    let left = pairs
    let amount = 0
    for (const unit of units) {
      const reduced = Math.min(left, unit.count)
      amount += unit.off * reduced
      left -= reduced
    }
    return [{ kind: 'secondhalf', activity, amount, lines: units }]
  })
}

function reduceByMemberDay(activity: MemberDayActivity, lines: PricedLine[]): DishReduction[] {
  const inScope = memberDayScope(activity)
  const reached = lines
    .filter((line) => inScope(line.id, line.category_id))
    .map((line) => ({ line, worth: line.price * line.quantity }))
  if (!reached.length) return []
  const worth = reached.reduce((sum, each) => sum + each.worth, 0)
  const amount =
    activity.discount_type === 'rate'
      ? offCoefficient(worth, activity.discount_value)
      : Number(activity.discount_value)
  return [{ kind: 'memberday', activity, amount, lines: reached }]
}

/** Why a coupon would change nothing if it were chosen, by coupon id. */
export function computeCouponBlockReasons({
  coupons,
  eligibleAmount,
  matchedFullReduce,
  fullReduceTotalAmount,
  orderDiscountRate,
  lowersPrice = () => false,
}: {
  coupons: MemberCoupon[]
  eligibleAmount: number
  matchedFullReduce: FullReduceActivity | null
  fullReduceTotalAmount: number
  orderDiscountRate: number
  /** Beside other promotions even the lesser one may: asked only where there is a reason. */
  lowersPrice?: (coupon: MemberCoupon) => boolean
}): Record<string, string> {
  const reasons: Record<string, string> = {}
  for (const coupon of coupons) {
    const value = couponValue(coupon, eligibleAmount)
    const stacks = coupon.stackable === 1
    const found: string[] = []
    if (
      matchedFullReduce &&
      !areStackable(matchedFullReduce, coupon) &&
      atLeast(fullReduceTotalAmount, value)
    ) {
      found.push('与满减活动互斥且优惠更低')
    }
    if (
      orderDiscountRate < 10 &&
      !stacks &&
      atLeast(offTenths(eligibleAmount, orderDiscountRate), value)
    ) {
      found.push('与整单折扣互斥且优惠更低')
    }
    if (found.length && !lowersPrice(coupon))
      reasons[String(coupon.id)] = `${found.join('；')}，选中不生效`
  }
  return reasons
}

/** What a kept price depends on: when this text changes, the cart was edited. */
export const pricedCartKey = (cart: PricedCart): string =>
  JSON.stringify([
    cart.cartItems.map((line) => [line.id, lineAmount(line), line.quantity, !!line.is_gift]),
    cart.discountRate,
    cart.wipeZeroAmount,
    cart.isFreeOrder,
    cart.pointsDeductionEnabled,
    cart.selectedCoupon?.id,
  ])

/** An order from outside that was not edited since it was taken back. */
export const hasKeptPrice = (cart: PricedCart): boolean =>
  !!cart.keptAmounts && cart.keptAmounts.pricedCart === pricedCartKey(cart)

type ReducedCart = Pick<
  PricedCart,
  'currentMember' | 'selectedCoupon' | 'discountRate' | 'orderTime'
> & { cartItems: PricedLine[] }

/** What the order's rate, its promotions and a coupon take off the dishes. */
export function reduceDishes(cart: ReducedCart, rules: Promotions) {
  const { cartItems: lines, currentMember: member, selectedCoupon: coupon } = cart

  const originalAmount = sumPaid(lines)
  const hasComboInCart = hasCombo(lines)
  const openLines = lines.filter(isOpenToPromotions)
  const eligibleAmount = sumAmounts(openLines)
  const orderDiscountAmount =
    cart.discountRate === 10 ? 0 : offTenths(eligibleAmount, cart.discountRate)

  const fullPriceLines = openLines.filter((line) => !hasOwnDiscount(line))
  const getTimeDiscountForDish = timeDiscountFinder(
    rules.timeDiscounts,
    member,
    rules.memberLevels,
    beginningOf(cart),
  )
  const timeDiscountOf = (line: PricedLine) =>
    hasOwnDiscount(line) ? null : getTimeDiscountForDish(line.id, line.category_id)
  const matchedMemberDayActivity = matchMemberDay(
    rules.memberDayActivities,
    member,
    rules.memberLevels,
  )
  // The one list that the price, the lines' shares and the bill are made from.
  const dishReductions = [
    ...reduceByTime(openLines, timeDiscountOf),
    ...reduceSecondHalves(
      openLines,
      secondHalfFinder(rules.secondHalfActivities, member),
      timeDiscountOf,
    ),
    ...(matchedMemberDayActivity
      ? reduceByMemberDay(matchedMemberDayActivity, fullPriceLines)
      : []),
  ]
  const ofDishes = sumReductions(dishReductions)
  const ofKind = (kind: DishShare['kind']) => dishReductions.filter((each) => each.kind === kind)

  const eligible = { eligibleAmount, openLines }
  const matchedFullGift = lines.length
    ? matchFullGift(rules.fullGiftActivities, member, eligible)
    : null
  const matchedFullReduceList = lines.length
    ? chainFullReductions(rules.fullReduceActivities, eligible)
    : []

  const couponAmount = coupon ? couponValue(coupon, eligibleAmount) : 0
  const reductions = {
    orderDiscount: orderDiscountAmount,
    ofDishes,
    fullReductions: matchedFullReduceList,
  }
  const stacked = stackReductions({ ...reductions, coupon, couponValue: couponAmount })
  const discountAmount = Math.min(originalAmount, stacked.total)
  const promotions = stacked.promotionsLose ? 0 : Math.min(discountAmount, stacked.promotions)
  const withoutCoupon = stackReductions({ ...reductions, couponValue: 0 }).total

  return {
    originalAmount,
    hasComboInCart,
    marketingEligibleAmount: eligibleAmount,
    orderDiscountAmount,
    timeDiscountAmount: sumReductions(ofKind('timediscount')),
    secondHalfDiscountAmount: sumReductions(ofKind('secondhalf')),
    secondHalfPairsByActivity: new Map(
      shareByActivity(ofKind('secondhalf')).map((share) => [String(share.activity.id), share]),
    ),
    /** What each line got for itself. */
    lineReductions: shareByLine(lines, stacked.promotionsLose ? [] : dishReductions),
    /** What single dishes get, and what the promotions give beyond it to the order as a whole. */
    ofDishes,
    ofWholeOrder: Math.max(0, promotions - ofDishes),
    memberDayDiscountAmount: sumReductions(ofKind('memberday')),
    matchedMemberDayActivity,
    matchedFullGift,
    matchedFullReduce: matchedFullReduceList[0] ?? null,
    matchedFullReduceList,
    fullReduceTotalAmount: stacked.fullReduction,
    marketingDiscountAmount: stacked.promotions,
    discountAmount,
    /** Whether the chosen coupon would be used up for nothing. */
    isCouponIdle: !!coupon && atLeast(withoutCoupon, discountAmount),
    activityAttribution: lines.length
      ? attributeDiscount({
          dishShares: shareByActivity(dishReductions),
          fullReductions: matchedFullReduceList,
          coupon,
          couponValue: couponAmount,
          fullGift: matchedFullGift,
          stacked,
          discountAmount,
        })
      : [],
  }
}

/** The charges of the cart's table and mode; an order that was taken back keeps its own rates. */
function chargesOf(cart: PricedCart, { feeConfigs, seatedTables }: PricingRules): Charges {
  const { currentTable: table, orderMode, resumedOrderNo, frozenFees } = cart
  const charges = { table, fees: feeRules(feeConfigs, orderMode, frozenFees) }
  const isFurther = !resumedOrderNo && seatedTables.some((id) => sameId(id, table?.id))
  // Guests whose order was free were given its fixed fees too, and pay for what joins it.
  const wasFree = cart.isFreeAsTaken && !cart.isFreeOrder
  return isFurther || wasFree ? ofFurtherOrder(charges) : charges
}

type DishReductions = ReturnType<typeof reduceDishes>

/** Fen: an order's amounts were rounded one by one, the cashier's reduction once. */
export const ROUNDING = 2

/** Whether an order was sold elsewhere, or before these promotions were made. */
export const hasOtherPromotions = (told: number, had: DishReductions, isOnline: boolean): boolean =>
  isOnline || toFen(told) < toFen(had.discountAmount) - ROUNDING

/**
 * What an open order is reduced by once its dishes are others: `told` was taken off, `had` and `has`
 * are what the rules give before and after. Reductions of single dishes follow these. What the order
 * got as a whole, and what today's promotions don't explain, is shared by price, so that who returns
 * one small dish doesn't lose it all. Fewer dishes never cost more.
 */
export function keepReduction(
  told: number,
  had: DishReductions,
  has: DishReductions,
  isOnline: boolean,
  /** The price of the dishes that were there before. */
  left = Math.min(had.originalAmount, has.originalAmount),
) {
  const isOther = hasOtherPromotions(told, had, isOnline)
  const share = had.originalAmount > 0 ? left / had.originalAmount : 0
  const whole = isOther ? 0 : had.ofWholeOrder
  const other = Math.max(0, told - (isOther ? had.orderDiscountAmount : had.discountAmount))
  const [keptWhole, keptOther] = [roundTo(whole * share), roundTo(other * share)]
  // Fewer dishes bring no rate that was ruled out before, and more of them none that is now.
  const [first, second] = has.originalAmount < had.originalAmount ? [had, has] : [has, had]
  const { stackable = 0 } = first.matchedFullReduce ?? second.matchedFullReduce ?? {}
  const { total } = stackReductions({
    orderDiscount: has.orderDiscountAmount,
    ofDishes: isOther ? 0 : has.ofDishes,
    fullReductions: [{ reduce_amount: keptWhole, stackable }],
    couponValue: 0,
  })
  const least = left - (had.originalAmount - told)
  const kept = Math.min(has.originalAmount, Math.max(total + keptOther, least))
  const givenAnew = Math.max(0, has.discountAmount - kept)
  return {
    kept,
    /** What goes along with the dishes that leave, unless those that stay are given it anew. */
    leaving: Math.max(0, whole - keptWhole + other - keptOther - givenAnew),
  }
}

/** What the guest of an open order was told. It ends where a rate or a member goes. */
function toldReductionOf(cart: PricedCart, now: DishReductions, rules: Promotions): number {
  const { told, cartItems: lines, discountRate: rate, currentMember } = cart
  if (!told || rate > told.order.discountRate) return 0
  const { currentMember: member, discountRate } = told.order
  if (member && !sameId(member.id, currentMember?.id)) return 0
  const reduce = (cartItems: CartLine[]) =>
    reduceDishes({ ...told.order, cartItems, selectedCoupon: null }, rules)
  const had = reduce(told.order.cartItems)
  const has = rate === discountRate && !member === !currentMember ? now : reduce(lines)
  const stored = lines.filter((line) => line.order_item_id != null)
  const left = Math.min(had.originalAmount, sumPaid(stored))
  return keepReduction(told.reduction, had, has, !!cart.keptAmounts, left).kept
}

function priceByRules(cart: PricedCart, rules: PricingRules) {
  const { cartItems: lines, currentMember: member } = cart
  const reductions = reduceDishes(cart, rules)
  const { originalAmount, hasComboInCart } = reductions
  const told = toldReductionOf(cart, reductions, rules)
  const discountAmount = Math.max(reductions.discountAmount, told)

  // The fees are owed whatever was taken off the dishes.
  const dishes = exact(Math.max(0, originalAmount - discountAmount - cart.wipeZeroAmount))
  const charges = chargesOf(cart, rules)
  const serviceFeeAmount = roundTo(roomFee(charges.table, hasComboInCart, dishes))
  const basis = { subtotal: originalAmount, peopleCount: guestsOf(cart) }
  const additionalFees = lines.length && !hasComboInCart ? chargeFees(charges.fees, basis) : []
  const additionalFeesTotal = sumFees(additionalFees)
  const payable = exact(dishes + serviceFeeAmount + additionalFeesTotal)

  const { enabled, ratio } = rules.pointsDeductionConfig
  const points = Number(member?.points) || 0
  const deducts =
    !cart.isFreeOrder && cart.pointsDeductionEnabled && enabled && ratio > 0 && points > 0
  const pointsDeductionAmount = deducts ? pointsValue(points, ratio, payable) : 0

  return {
    ...reductions,
    discountAmount,
    isCouponIdle:
      reductions.isCouponIdle ||
      (!!cart.selectedCoupon && told > 0 && atLeast(told, reductions.discountAmount)),
    serviceFeeAmount,
    additionalFees,
    additionalFeesTotal,
    pointsDeductionAmount,
    pointsUsed: pointsDeductionAmount > 0 ? pointsFor(pointsDeductionAmount, ratio) : 0,
    finalAmount: cart.isFreeOrder ? 0 : roundTo(Math.max(0, payable - pointsDeductionAmount)),
  }
}

export type CartPrice = ReturnType<typeof priceByRules>

/**
 * All amounts of a cart, in yuan. Only the amount due is rounded; whoever stores another one rounds
 * it once. An order from outside keeps the price at which it was sold until it is edited.
 */
export function priceCart(cart: PricedCart, rules: PricingRules): CartPrice {
  const kept = cart.keptAmounts
  if (!kept || !hasKeptPrice(cart)) return priceByRules(cart, rules)
  return {
    ...priceByRules(cart, { ...rules, ...noPromotions() }),
    originalAmount: kept.originalAmount,
    discountAmount: kept.discountAmount,
    serviceFeeAmount: kept.serviceFee,
    additionalFees: [],
    additionalFeesTotal: 0,
    finalAmount: kept.finalAmount,
  }
}
