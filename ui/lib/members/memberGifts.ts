import type { Id } from '@/common/id'
import { DAY_MS } from '@/common/time'
import { updateRows } from '@/ui/lib/sql'

/** A row of `member_gifts`. */
export interface MemberGift {
  id: Id
  /** "dish" or "item". */
  gift_type: string
  gift_name: string
  /** 0 not yet used, 1 used. */
  status: number
  used_at: string | null
  expire_at: string | null
  created_at: string | null
}

/** Vouchers were gifts once, and are coupons now. */
export const memberGiftsSql = `
  SELECT * FROM member_gifts WHERE member_id = ? AND gift_type <> 'voucher'
  ORDER BY created_at DESC, id DESC`

const daysLeft = ({ expire_at }: MemberGift, now: Date) =>
  expire_at ? Math.ceil((new Date(expire_at).getTime() - now.getTime()) / DAY_MS) : Infinity

export const sortGifts = (gifts: MemberGift[], now = new Date()) => ({
  unused: gifts.filter((gift) => gift.status === 0 && daysLeft(gift, now) > 0),
  used: gifts.filter((gift) => gift.status === 1),
  expired: gifts.filter((gift) => gift.status === 0 && !(daysLeft(gift, now) > 0)),
})

/** Asked of a gift that has not expired. */
export const expiresSoon = (gift: MemberGift, now = new Date()): boolean => daysLeft(gift, now) <= 7

export const handOverGift = (id: Id, now: string) =>
  updateRows(
    'member_gifts',
    { status: 1, used_at: now },
    { sql: 'id = ? AND status = 0', params: [id] },
  )
