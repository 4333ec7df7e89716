/*
 * Works out the gift that goes with a member's recharge and builds the SQL that books both. Money
 * and points are plain figures: `matchRechargeGift` proposes them, and they are booked from the
 * `Recharge` the caller hands in. Goods and vouchers stay in the rule and add statements of their
 * own. `giftOf` reads a rule's fields for matching, description and booking alike, so the three
 * agree. The statements are meant to run together, in the order given.
 */
import type { Id } from '@/common/id'
import { parseJson, readRecord } from '@/common/json'
import { roundTo, yuanText } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { formatLocalDateTime } from '@/common/time'
import { insertInto, moneySql, mustChangeRow, updateRows } from '@/ui/lib/sql'
import {
  counterPayMethods,
  ledgerEntry,
  paymentRecord,
  principalSql,
  type Booking,
  type CounterPayMethod,
} from './balance'
import { expiryAfter, issueCoupons, restoreVoucherTemplate, voucherTemplateId } from './coupons'

/** A row of `recharge_gifts`. */
export interface RechargeGiftRule {
  id: Id
  recharge_amount: number
  /** "cash" or "points"; from head office also "dish", "item", "voucher" and "coupon". */
  gift_type: string
  /** JSON whose fields depend on the type. */
  gift_value: string | null
}

/**
 * The descending order is what `matchRechargeGift` relies on; among equal thresholds the lowest id
 * wins.
 */
export const activeRechargeGiftsSql =
  'SELECT * FROM recharge_gifts WHERE status = 1 ORDER BY recharge_amount DESC, id'

/** The fields of every type of gift; those of other types are 0 or empty. */
export function giftOf({
  gift_type,
  gift_value,
}: Pick<RechargeGiftRule, 'gift_type' | 'gift_value'>) {
  // Missing or non-numeric figures fall back: amount and points to 0, quantity to 1. `||` treats 0
  // like a missing value, so a `valid_days` of 0 also gives 30 days.
  const value = readRecord(gift_value)
  const name = gift_type === 'dish' ? value.dish_name : value.item_name
  return {
    amount: roundTo(Number(value.amount) || 0),
    points: Math.trunc(Number(value.points) || 0),
    goods: `${name ?? ''} × ${value.quantity ?? 1}`,
    validDays: Number(value.valid_days) || 30,
    couponName: String(value.couponName || '优惠券'),
  }
}

interface GiftMatch {
  rule: RechargeGiftRule | null
  /** Absent where the operator's own figures stay. */
  gift?: { giftAmount: number; giftPoints: number }
}

/** `rules` come highest threshold first. */
export function matchRechargeGift(rules: RechargeGiftRule[], amount: number | null): GiftMatch {
  // Without an amount or any rules, `gift` is left out, so figures entered by hand survive.
  if (!amount || !rules.length) return { rule: null }
  // The first threshold reached is the highest one: with rules at 500, 200 and 100, an amount of
  // 250 gets the rule at 200. An amount equal to the threshold counts.
  const rule = rules.find(({ recharge_amount }) => amount >= recharge_amount)
  // Rules exist but none is reached, so the zeros clear a gift that an earlier, higher amount may
  // have filled in.
  if (!rule) return { rule: null, gift: { giftAmount: 0, giftPoints: 0 } }
  // A rule that can't be parsed is dropped whole, and the operator's figures stay instead of being
  // set to 0.
  if (parseJson(rule.gift_value ?? '') === undefined) {
    console.error('解析赠送规则失败:', rule.gift_value)
    return { rule: null }
  }
  const { amount: money, points } = giftOf(rule)
  // For goods, vouchers and coupons both figures are 0, and the gift is carried by `rule` alone.
  return {
    rule,
    gift: {
      giftAmount: rule.gift_type === 'cash' ? money : 0,
      giftPoints: rule.gift_type === 'points' ? points : 0,
    },
  }
}

/**
 * Builds the text for each known type and picks one; an unknown type gives an empty text. The
 * coupon's text says it must be handed out by hand, which matches `rechargeStatements` adding
 * nothing for it.
 */
export function describeGift(rule: RechargeGiftRule): string {
  const { amount, points, goods, validDays, couponName } = giftOf(rule)
  const texts: Record<string, string> = {
    cash: `¥${amount}`,
    points: `${points}积分`,
    dish: goods,
    item: goods,
    voucher: `¥${amount}抵扣券（有效期${validDays}天）`,
    coupon: `「${couponName}」（需手动发放）`,
  }
  return texts[rule.gift_type] ?? ''
}

export interface Recharge {
  amount: number
  payMethod: CounterPayMethod
  giftAmount: number
  giftPoints: number
  remark: string
}

/** What was paid and given, for the operation log. */
export function describeRecharge(
  { amount, payMethod, giftAmount, giftPoints }: Recharge,
  rule: RechargeGiftRule | null,
): string {
  // Money and points have entries of their own below, so only other gifts are named here.
  const goods = rule && !['cash', 'points'].includes(rule.gift_type) ? describeGift(rule) : ''
  return [
    `充值金额：${yuanText(amount)}（${payMethod}）`,
    `赠送金额：${yuanText(giftAmount)}`,
    `赠送积分：${giftPoints}`,
    ...(goods ? [`赠品：${goods}`] : []),
  ].join('，')
}

/**
 * Books the payment and the gifts of money and points. Paying 100 with 20 on top raises the
 * balance by 120, its principal by 100 and its gift part by 20, while the payment record shows
 * only the 100 received. The member's row is updated first, so an unknown or inactive member stops
 * the recharge before anything is posted.
 */
function moneyStatements(booking: Booking, recharge: Recharge): GuardedStatement[] {
  const { memberId, no } = booking
  const { amount, payMethod, giftAmount, giftPoints, remark } = recharge
  const now = formatLocalDateTime(booking.at)
  return [
    mustChangeRow(
      updateRows(
        'members',
        {
          balance: { sql: moneySql('balance', '+ ? + ?'), params: [amount, giftAmount] },
          balance_principal: { sql: principalSql('+ ?'), params: [amount] },
          balance_gift: { sql: moneySql('balance_gift', '+ ?'), params: [giftAmount] },
          points: { sql: 'COALESCE(points, 0) + ?', params: [giftPoints] },
          updated_at: now,
        },
        { sql: 'id = ? AND status = 1', params: [memberId] },
      ),
      '会员不存在或已注销，无法充值',
    ),
    ledgerEntry(
      booking,
      {
        type: 'recharge',
        amount,
        points: giftPoints,
        pay_method: payMethod,
        gift_amount: giftAmount,
        transaction_no: no,
        remark: remark || `充值${amount}元（${payMethod}），赠送${giftAmount}元`,
      },
      { sql: 'id = ?', params: [memberId] },
      '充值流水记账失败',
    ),
    paymentRecord(
      booking,
      {
        order_no: `RCG-M${memberId}`,
        pay_method: counterPayMethods[payMethod],
        trade_type: 'recharge',
        amount,
        pay_time: now,
        extra_data: JSON.stringify({
          member_id: memberId,
          gift_amount: giftAmount,
          gift_points: giftPoints,
        }),
      },
      '充值支付流水记账失败',
    ),
  ]
}

/**
 * The name holds the goods with their quantity, and the rule's JSON is stored along unchanged.
 */
const giveGoods = ({ memberId, at }: Booking, rule: RechargeGiftRule) =>
  insertInto('member_gifts', {
    member_id: memberId,
    gift_type: rule.gift_type,
    gift_name: giftOf(rule).goods,
    gift_value: rule.gift_value,
    source: 'recharge',
    status: 0,
    remark: `充值满¥${rule.recharge_amount}赠送`,
    created_at: formatLocalDateTime(at),
  })

/**
 * A voucher's value comes from the rule and not from a coupon template, so it is issued under the
 * fixed `voucherTemplateId`.
 */
function giveVoucher({ memberId, at }: Booking, rule: RechargeGiftRule) {
  const { amount, validDays } = giftOf(rule)
  // `giftOf` also gives 0 for a missing amount. The error comes while the statements are being
  // built, before one of them has run.
  if (amount <= 0) throw new Error('抵扣券面值无效')
  const coupon = issueCoupons(
    {
      id: voucherTemplateId,
      name: `¥${amount}抵扣券（充值赠送）`,
      type: 'cash',
      discount_value: amount,
      condition_amount: 0,
      stackable: 0,
    },
    { member_id: memberId, expire_at: expiryAfter(validDays, at) },
    { minChanges: 1, errorMessage: '赠送抵扣券发放失败' },
  )
  // The template goes first because the coupon refers to its id.
  return [restoreVoucherTemplate(formatLocalDateTime(at)), ...coupon]
}

/** Throws when the rule's gift can't be given. */
export function rechargeStatements(
  booking: Booking,
  recharge: Recharge,
  rule: RechargeGiftRule | null,
): GuardedStatement[] {
  const money = moneyStatements(booking, recharge)
  switch (rule?.gift_type) {
    case 'dish':
    case 'item':
      return [...money, giveGoods(booking, rule)]
    case 'voucher':
      return [...money, ...giveVoucher(booking, rule)]
    default:
      // Reached without a rule, for cash and points, which `money` already contains, and for
      // coupons, which are given out by hand.
      return money
  }
}
