/*
 * Describes, for each kind of rule, the table columns that show it: a label, a width, and
 * functions that turn a row into a coloured tag, a text or both. Columns that several kinds share
 * are defined once at the top and placed or spread into the lists of ruleColumns. The functions
 * only read the row they are given, so a cell depends on nothing but its rule. Codes without a
 * label of their own mostly fall back to a neutral or raw display.
 */
import { weekdayNames } from '@/common/time'
import { formatDate, inTenths, type Tone } from '@/ui/lib/format'
import { getFullGiftDescription } from '@/ui/lib/marketing/promotionMatches'
import { daysOf } from '@/ui/lib/marketing/promotions'
import { readIds, type Dated, type Rule, type RuleKind, type Timed } from '@/ui/lib/marketing/rules'
import { describeGift, giftOf } from '@/ui/lib/members/recharge'

/** A cell holds a tag, a text or both. */
export interface Column<Row> {
  label: string
  width: number
  /**
   * Returning undefined leaves the cell without a tag, which lets a column show a tag in some rows
   * only.
   */
  tag?: (row: Row) => [text: string, tone: Tone] | undefined
  text?: (row: Row) => string
}

const named = (label: string): Column<{ name: string }> => ({
  label,
  width: 200,
  text: ({ name }) => name,
})

const stacking: Column<{ stackable: number | null }> = {
  label: '叠加',
  width: 70,
  // Both 0 and null read as "否".
  tag: ({ stackable }) => (stackable ? ['可', 'success'] : ['否', 'info']),
}

/**
 * Whatever is neither "all" nor "category" reads as "指定菜品", and that includes null.
 */
const scopeTag = (type: string | null): [string, Tone] =>
  type === 'all'
    ? ['全部菜品', 'primary']
    : [type === 'category' ? '指定分类' : '指定菜品', 'warning']

const scope: Column<{ scope_type: string | null }> = {
  label: '适用范围',
  width: 110,
  tag: ({ scope_type }) => scopeTag(scope_type),
}

const hours: Column<Dated & Timed>[] = [
  {
    label: '活动日期',
    width: 220,
    // A missing date leaves its side of the tilde empty, so an open end stays visible as open.
    text: ({ start_date, end_date }) => `${start_date ?? ''} ~ ${end_date ?? ''}`,
  },
  {
    label: '每日时段',
    width: 130,
    // Both times are needed for a span; if either is missing, the cell says "全天".
    text: ({ start_time, end_time }) =>
      start_time && end_time ? `${start_time} - ${end_time}` : '全天',
  },
]

const tenths = (coefficient: number) => `${inTenths(coefficient)}折`

/** "半价" and "免费" for the second portion; the other rates have no name. */
export const secondPortionName = (rate: number | null): string | undefined =>
  rate === 0.5 ? '半价' : rate === 0 ? '免费' : undefined

const giftTypes: Record<string, string> = {
  dish: '菜品',
  coupon: '优惠券',
  points: '积分',
  gift: '礼品',
}

/**
 * A type that is not listed here is shown by its raw code with the "info" tone.
 */
const couponTags: Record<string, [string, Tone]> = {
  discount: ['折扣券', 'success'],
  cash: ['代金券', 'warning'],
  amount: ['满减券', 'warning'],
}

/**
 * There is no fallback for these: a gift type without an entry gives undefined, and so no tag.
 */
const rechargeTags: Record<string, [string, Tone]> = {
  cash: ['赠送金额', 'success'],
  points: ['赠送积分', 'warning'],
  coupon: ['赠送优惠券', 'primary'],
  dish: ['赠送菜品', 'success'],
  item: ['赠送实物', 'success'],
  voucher: ['赠送抵扣券', 'primary'],
}

/**
 * The mapped type requires a list for each RuleKind and checks its columns against the rows of
 * that kind, so a new kind does not compile until it has columns.
 */
export const ruleColumns: { [Kind in RuleKind]: Column<Rule<Kind>>[] } = {
  coupons: [
    named('优惠券名称'),
    { label: '类型', width: 100, tag: ({ type }) => couponTags[type] ?? [type, 'info'] },
    {
      label: '优惠内容',
      width: 100,
      // The stored value of a discount coupon is already in tenths and is printed as it is: 8.5
      // gives "8.5折". The discount_rate of the activities below is a coefficient and goes through
      // tenths first.
      text: ({ type, discount_value: value }) => (type === 'discount' ? `${value}折` : `¥${value}`),
    },
    { label: '使用条件', width: 130, text: (row) => `满${row.condition_amount ?? 0}可用` },
    { label: '有效期', width: 90, text: ({ valid_days: days }) => (days ? `${days}天` : '-') },
    stacking,
  ],
  recharge: [
    { label: '储值金额', width: 130, text: (row) => `¥${row.recharge_amount}` },
    { label: '赠送类型', width: 130, tag: (row) => rechargeTags[row.gift_type] },
    {
      label: '赠送内容',
      width: 200,
      text(row) {
        // A coupon is shown by its name alone. For other gifts an empty description is passed on
        // as it is, so the prefix "赠送" never stands by itself.
        if (row.gift_type === 'coupon') return giftOf(row).couponName
        const gift = describeGift(row)
        return gift && `赠送${gift}`
      },
    },
  ],
  fullreduce: [
    { ...named('活动名称'), width: 160 },
    {
      label: '优惠规则',
      width: 140,
      text: (row) => `满${row.condition_amount} 减¥${row.reduce_amount}`,
    },
    {
      label: '适用范围',
      width: 110,
      // Null, an empty string and "[]" all mean that no dishes were picked, and read as the whole
      // menu.
      tag: ({ dish_ids }) => scopeTag((dish_ids || '[]') === '[]' ? 'all' : 'dish'),
    },
    stacking,
    { label: '开始时间', width: 184, text: (row) => formatDate(row.start_time) },
    { label: '结束时间', width: 184, text: (row) => formatDate(row.end_time) },
  ],
  timediscount: [
    named('活动名称'),
    { label: '折扣', width: 90, tag: (row) => [tenths(row.discount_rate), 'danger'] },
    scope,
    ...hours,
  ],
  secondhalf: [
    named('活动名称'),
    {
      label: '第二份折扣',
      width: 110,
      // A rate of 0.5 gives "半价" and 0 gives "免费"; any other rate is shown in tenths. The operator
      // must be ??, which reacts only to a missing name.
      tag: ({ discount_rate: rate }) => [secondPortionName(rate) ?? tenths(rate), 'warning'],
    },
    { label: '参与菜品', width: 100, text: (row) => `${readIds(row.dish_ids).length}个` },
    ...hours,
  ],
  memberday: [
    named('活动名称'),
    {
      label: '会员日',
      width: 220,
      // Weekly rules can have several days, whose numbers are looked up in weekdayNames and
      // joined. Otherwise day_value is a day of the month: 15 gives "每月15号".
      text: (row) =>
        row.day_type === 'weekly'
          ? daysOf(row)
              .map((day) => weekdayNames[day])
              .join('、')
          : `每月${row.day_value}号`,
    },
    {
      label: '优惠',
      width: 100,
      text: ({ discount_type: type, discount_value: value }) =>
        type === 'rate' ? tenths(value) : `减¥${value}`,
    },
    scope,
    stacking,
  ],
  fullgift: [
    named('活动名称'),
    { label: '满赠条件', width: 110, text: (row) => `满¥${row.condition_amount}` },
    {
      label: '赠品',
      width: 210,
      tag: ({ gift_type }) => [giftTypes[gift_type] ?? gift_type, 'success'],
      text: getFullGiftDescription,
    },
    {
      label: '有效期',
      width: 220,
      // Here a span needs both dates. With one or none the cell says "长期有效", unlike the shared
      // date column, which leaves a gap.
      text: ({ start_date, end_date }) =>
        start_date && end_date ? `${start_date} ~ ${end_date}` : '长期有效',
    },
    {
      label: '会员限制',
      width: 96,
      tag: (row) => (row.member_only ? ['会员', 'warning'] : undefined),
      // The counterpart of the tag: a row has either the tag or the dash, never both.
      text: (row) => (row.member_only ? '' : '-'),
    },
  ],
}
