import { formatAmount, yuanText } from '@/common/money'
import { act, fail, leaveToStaff } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { logStatement } from '@/ui/core/staff/operationLog'
import { canRefundBalance } from '@/ui/core/staff/permissions'
import { getCurrentOperatorId } from '@/ui/core/staff/user'
import {
  balanceRefundStatements,
  bookingNo,
  isBooked,
  moneyOf,
  type BalanceRefund,
  type Booking,
} from '@/ui/lib/members/balance'
import type { Member } from '@/ui/lib/members/memberList'
import { exchangeStatements, isExchanged, type ExchangeItem } from '@/ui/lib/members/pointsExchange'
import {
  describeRecharge,
  giftOf,
  rechargeStatements,
  type Recharge,
  type RechargeGiftRule,
} from '@/ui/lib/members/recharge'
import { logged } from './memberActions'

/** Lasts while a dialog is open: each try books under the number that the first one drew. */
export interface Attempt {
  no?: string
}

/** Looks before the guards do, which would blame a second try for what the first one took. */
async function bookOnce(
  attempt: Attempt,
  prefix: 'RCG' | 'BRF' | 'PXG',
  { id }: Member,
): Promise<Booking> {
  const { no } = attempt
  if (no && (await (prefix === 'PXG' ? isExchanged(dbQuery, id, no) : isBooked(dbQuery, no)))) {
    throw new Error('本笔可能已入账，请查看交易记录')
  }
  attempt.no ??= bookingNo(prefix, id)
  return { memberId: id, no: attempt.no, at: new Date(), operatorId: getCurrentOperatorId() }
}

export async function submitRecharge(
  attempt: Attempt,
  member: Member,
  recharge: Recharge,
  rule: RechargeGiftRule | null,
): Promise<boolean> {
  const who = `${member.name ?? ''}（${member.phone}）`
  const done = await act({
    write: async () => [
      ...rechargeStatements(await bookOnce(attempt, 'RCG', member), recharge, rule),
      logStatement(logged('会员充值', `会员充值：${who}，${describeRecharge(recharge, rule)}`)),
    ],
    failure: '充值失败：',
    success: '充值成功',
  })
  // Such a rule names its coupon, but no template to issue it from.
  if (done && rule?.gift_type === 'coupon') {
    const { couponName } = giftOf(rule)
    leaveToStaff(`会员${who}本次充值应赠送「${couponName}」，请在营销管理中手动发放`)
  }
  return done
}

export async function submitBalanceRefund(
  attempt: Attempt,
  member: Member,
  refund: BalanceRefund,
): Promise<boolean> {
  if (!canRefundBalance()) return fail('', '您没有储值退款权限，请联系管理员')
  const name = member.name ?? ''
  const { gift } = moneyOf(member)
  const amount = formatAmount(refund.amount)
  const voiding = gift > 0 ? `，同时剩余赠送金 ${yuanText(gift)} 将全部作废` : ''
  return act({
    question: {
      text: `确定要为会员"${name}"退款 ¥${amount} 吗${voiding}？此操作不可撤销！\n\n充值时赠送的积分、优惠券和赠品不会收回。`,
      title: '确认退款',
      confirm: '确认退款',
      danger: true,
    },
    write: async () =>
      balanceRefundStatements(await bookOnce(attempt, 'BRF', member), refund, gift),
    failure: '退款失败：',
    success: '退款成功',
    log: logged(
      '会员退款',
      `会员退款：${name}（${member.phone}），退款金额：¥${amount}，原因：${refund.reason}`,
    ),
  })
}

export async function exchangePointsItem(
  attempt: Attempt,
  member: Member,
  item: ExchangeItem,
  reload: () => unknown,
): Promise<boolean> {
  const name = member.name ?? ''
  const cost = `扣减 ${item.points_required} 积分`
  const done = await act({
    question: {
      text: `确定为会员「${name}」兑换「${item.name}」吗？将${cost}`,
      title: '确认兑换',
      confirm: '确认兑换',
    },
    write: async () => exchangeStatements(await bookOnce(attempt, 'PXG', member), item),
    failure: '',
    success: `兑换成功，${item.type === 'coupon' ? '优惠券已到账' : '礼品已入账待核销'}`,
    log: logged('积分兑换', `积分兑换：${name}（${member.phone}）兑换「${item.name}」，${cost}`),
    reload,
  })
  // The dialog stays open, and the same item may be taken once more.
  if (done) attempt.no = undefined
  return done
}
