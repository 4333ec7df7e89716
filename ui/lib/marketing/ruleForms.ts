import { sameId, type Id } from '@/common/id'
import type { QueryRows } from '@/common/sql'
import type { CouponTemplate } from '@/ui/lib/members/coupons'
import { readLevels } from '@/ui/lib/members/levels'
import { giftOf } from '@/ui/lib/members/recharge'
import { readRows } from '@/ui/lib/read'
import type { SqlRow } from '@/ui/lib/sql'
import type { Rule, RuleKind } from './rules'

const isOffered = ({ status }: { status: number }) => status === 1

/** What the editors of activities offer to pick from. */
export async function readChoices(query: QueryRows) {
  const [categories, dishes, levels, coupons] = await Promise.all([
    readRows<{ id: Id; name: string }>(
      query,
      'SELECT id, name FROM dish_categories ORDER BY sort, id',
    ),
    readRows<{ id: Id; name: string; category_id: Id | null; price: number; status: number }>(
      query,
      'SELECT id, name, category_id, price, status FROM dishes ORDER BY sort DESC, id DESC',
    ),
    readLevels(query),
    readRows<CouponTemplate>(query, 'SELECT * FROM coupons ORDER BY id DESC'),
  ])
  return {
    categories,
    levels,
    dishes: dishes.filter(isOffered),
    coupons: coupons.filter(isOffered),
    /** Only named where a rule holds them already. */
    withdrawn: {
      dishes: dishes.filter((dish) => !isOffered(dish)),
      coupons: coupons.filter((coupon) => !isOffered(coupon)),
    },
  }
}

export type Choices = Awaited<ReturnType<typeof readChoices>>

export const noChoices: Choices = {
  categories: [],
  levels: [],
  dishes: [],
  coupons: [],
  withdrawn: { dishes: [], coupons: [] },
}

/** What a field offers: all that can be had, and what it holds besides. */
export const choicesFor = <Row extends { id: Id }>(
  offered: Row[],
  withdrawn: Row[],
  held: Id | Id[] | null,
): Row[] => [
  ...offered,
  ...withdrawn.filter(({ id }) => [held].flat().some((each) => sameId(each, id))),
]

/** The way from a rule's row to the fields of its editor, and back. */
export interface RuleForm<Kind extends RuleKind, Fields> {
  kind: Kind
  /** A new rule comes as an empty row. */
  fieldsOf(row: Partial<Rule<Kind>>): Fields
  /** The first reason not to save, beyond those that stand at single fields. */
  problem?(fields: Fields): string | false
  rowOf(fields: Fields, choices: Choices): SqlRow
}

export const ruleForm = <Kind extends RuleKind, Fields>(form: RuleForm<Kind, Fields>) => form

/** A number field gives null once it is cleared. */
export const numberField = (stored: number | null | undefined, fallback: number): number | null =>
  stored === undefined ? fallback : stored

/** Tenths start at 1: who types 0.9 means 9, and would give nearly all of it away. */
export const couponRange = (type: string) =>
  type === 'discount'
    ? { min: 1, max: 9.9, step: 0.1, precision: 1 }
    : { min: 1, max: 9999, step: 1, precision: 0 }

export const couponForm = ruleForm({
  kind: 'coupons',
  fieldsOf: ({ type = 'discount', ...row }) => ({
    name: row.name ?? '',
    type,
    discount_value: numberField(row.discount_value, 9),
    condition_amount: numberField(row.condition_amount, 100),
    valid_days: numberField(row.valid_days, 30),
    stackable: row.stackable === 1,
    status: row.status ?? 1,
  }),
  rowOf: (fields) => ({
    ...fields,
    condition_amount: fields.condition_amount ?? 0,
    stackable: Number(fields.stackable),
  }),
})

/** Gifts of the other types can't be made here, and so are left as they came. */
export const isEditableGift = (type: string): boolean => type === 'cash' || type === 'points'

export const rechargeGiftForm = ruleForm({
  kind: 'recharge',
  fieldsOf: ({ gift_type = 'cash', gift_value = null, ...row }) => ({
    recharge_amount: numberField(row.recharge_amount, 100),
    gift_type,
    gift_amount: (giftOf({ gift_type, gift_value }).amount || 10) as number | null,
    gift_points: (giftOf({ gift_type, gift_value }).points || 100) as number | null,
    status: row.status ?? 1,
  }),
  rowOf: ({ recharge_amount, gift_type, gift_amount: amount, gift_points: points, status }) => ({
    recharge_amount,
    status,
    ...(isEditableGift(gift_type) && {
      gift_type,
      gift_value: JSON.stringify(gift_type === 'cash' ? { amount } : { points }),
    }),
  }),
})
