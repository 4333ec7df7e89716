/*
 * Writes members, the movements on their accounts and their coupons, each dated by the caller.
 * Movements and coupons only insert rows of their own; a member's balance stays as `register`
 * wrote it. A recharge goes on to `bookPayment` as well, so that its money shows up among the
 * payments.
 */
import { toYuan } from '@/common/money'
import { DAY, pad } from './books'
import type { House } from './house'
import { bookPayment } from './payments'

/**
 * Works because ids run from 1 without gaps, and needs one member to be registered first. Squaring
 * favours early ones: a draw of 0.5 among 1,000 gives member 251.
 */
export const someMember = (house: House) => house.favourite(house.count('members'))

/**
 * The factor in the phone number shares no divisor with 1e9, so different ids below that get
 * different numbers. The balance must remain the sum of principal and gift.
 */
export function register({ add, local, pick, upTo }: House, time: number, id: number) {
  const gift = upTo(50)
  const principal = upTo(300)
  add('members', time, {
    id,
    phone: `13${pad((id * 387_420_489) % 1e9, 9)}`,
    name:
      pick('王李张刘陈杨黄赵吴周徐孙马朱胡') +
      pick('伟芳娜敏静丽强磊军洋') +
      pick('华明平刚英杰涛超霞玲'),
    birthday: `19${60 + upTo(39)}-${pad(upTo(12), 2)}-${pad(upTo(28), 2)}`,
    level: '普通会员',
    level_id: 1,
    balance: principal + gift,
    balance_principal: principal,
    balance_gift: gift,
    points: upTo(3000),
    total_consume: upTo(900),
    visit_count: upTo(12),
    status: Number(id % 100 > 0),
    created_at: local(time),
    updated_at: local(time),
  })
}

interface Movement {
  member: number
  /** Below zero for what was consumed. */
  fen: number
  remark: string
  order?: number
  no?: string
}

/**
 * The sign of `fen` alone decides the type; zero would count as consumed.
 */
export function bookMovement({ add, local, staff }: House, time: number, movement: Movement) {
  add('member_transactions', time, {
    member_id: movement.member,
    type: movement.fen > 0 ? 'recharge' : 'consume',
    amount: toYuan(movement.fen),
    balance: 100,
    points: 100,
    order_id: movement.order ?? null,
    employee_id: staff[0].id,
    remark: movement.remark,
    transaction_no: movement.no ?? null,
    created_at: local(time),
    updated_at: local(time),
  })
}

/** A recharge, or a meal at another store that head office told of. */
export function moveWithoutOrder(house: House, time: number, n: number) {
  const member = someMember(house)
  if (n % 5) {
    return bookMovement(house, time, { member, fen: -house.upTo(20_000), remark: '消费-其他门店' })
  }
  // `n` grows with the table's row count, which keeps the number unique; payment and movement
  // share it.
  const no = `RCG${member}_${n}`
  const fen = 20_000
  bookMovement(house, time, { member, fen, remark: '会员充值', no })
  const method = house.pick(['cash', 'wechat', 'alipay'])
  bookPayment(house, time, { no, orderNo: no, method, type: 'recharge', fen })
}

/**
 * `usedFor` is the order that redeemed the coupon, at the very time of issue; without it the
 * coupon stays unused. Name, value and the 30 days repeat the coupon in `openHouse` and must
 * change with it.
 */
export function giveCoupon(house: House, time: number, member: number, usedFor?: number) {
  const at = house.local(time)
  house.add('member_coupons', time, {
    member_id: member,
    coupon_id: house.coupon,
    status: usedFor ? 1 : 0,
    expire_at: house.local(time + 30 * DAY),
    used_at: usedFor ? at : null,
    order_id: usedFor ?? null,
    coupon_no: `CP${pad(house.count('member_coupons') + 1, 15)}`,
    coupon_name: '五元券',
    coupon_type: 'cash',
    discount_value: 5,
    condition_amount: 0,
    stackable: 0,
    created_at: at,
    updated_at: at,
  })
}
