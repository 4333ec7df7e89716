/*
 * Builds the statements that use up the sale's coupon and book its full gift for the member. Both
 * builders return an empty list when there is nothing to do, so the checkout can spread them in
 * without asking. In the transaction the gift follows the points deduction, so points given here
 * can't help to pay for the same sale.
 */
import type { GuardedStatement } from '@/common/sql'
import { issueCoupons } from '@/ui/lib/members/coupons'
import { insertInto, mustChangeRow, orderIdOf, updateRows } from '@/ui/lib/sql'
import { bookMemberMovement } from './member'
import { usableCoupon } from './obstacles'
import { presentMember, type FullGift, type Sale, type SaleMember } from './sale'

/**
 * The conditions of `usableCoupon` sit in the update itself: once another sale has set `status` to
 * 1, no row matches and the checkout fails with that message.
 */
export function buildCouponSqls(sale: Sale): GuardedStatement[] {
  if (!sale.selectedCoupon || !sale.member) return []
  const { table, where, message } = usableCoupon(sale.selectedCoupon.id, sale.member.id, sale.now)
  const used = { status: 1, used_at: sale.now, order_id: orderIdOf(sale.orderNo) }
  return [mustChangeRow(updateRows(table, used, where), message)]
}

/**
 * Coupons are issued one by one: a quantity of 3 calls `issueCoupons` three times with the same
 * expiry, and the lists are joined.
 */
const giveCoupons = (
  memberId: SaleMember['id'],
  { template, quantity, expireAt }: NonNullable<FullGift['coupon']>,
): GuardedStatement[] =>
  Array.from({ length: quantity }, () =>
    issueCoupons(template, { member_id: memberId, expire_at: expireAt }),
  ).flat()

/**
 * The credit has to run before the ledger row, which copies `points` from the member's row: with
 * 100 points and a gift of 20 it records 120, in reverse order it would record 100. The null
 * `order_id` replaces the one that `bookMemberMovement` fills in, so only the remark names the
 * order.
 */
function creditPoints(sale: Sale, gift: FullGift, memberId: SaleMember['id']): GuardedStatement[] {
  const member = { sql: 'id = ?', params: [memberId] }
  return [
    mustChangeRow(
      updateRows(
        'members',
        { points: { sql: 'COALESCE(points, 0) + ?', params: [gift.points ?? 0] } },
        member,
      ),
      '满赠积分入账失败（会员不存在）',
    ),
    mustChangeRow(
      bookMemberMovement(
        sale,
        {
          type: 'gift',
          amount: 0,
          order_id: null,
          remark: `满赠活动赠送积分-订单${sale.orderNo}（${gift.name}）`,
        },
        member,
      ),
      '会员状态已变化（可能被删除），结账失败',
    ),
  ]
}

const registerItem = (
  sale: Sale,
  activity: string,
  memberId: SaleMember['id'],
  { name, quantity }: NonNullable<FullGift['item']>,
): GuardedStatement =>
  insertInto('member_gifts', {
    member_id: memberId,
    gift_type: 'item',
    gift_name: `${name}×${quantity}`,
    gift_value: JSON.stringify({ gift_name: name, quantity }),
    source: 'full_gift',
    status: 0,
    remark: `满赠活动「${activity}」-订单${sale.orderNo}`,
    created_at: sale.now,
  })

/**
 * Coupon, points and item are independent, and one gift may hold several. Without a present member
 * nothing is booked, whatever the plan says.
 */
export function buildFullGiftSqls(sale: Sale): GuardedStatement[] {
  const member = presentMember(sale)
  const gift = sale.fullGift
  if (!member || !gift) return []
  return [
    ...(gift.coupon ? giveCoupons(member.id, gift.coupon) : []),
    ...((gift.points ?? 0) > 0 ? creditPoints(sale, gift, member.id) : []),
    ...(gift.item ? [registerItem(sale, gift.name, member.id, gift.item)] : []),
  ]
}
