/*
 * Turns stored promotion rows into editable form fields and back, for five kinds of promotion.
 * Each form hands ruleForm three functions: fieldsOf reads a row and fills in defaults, problem
 * gives the first message that forbids saving or a falsy value, and rowOf turns the fields into
 * columns. The parts that the kinds share, scope, hours and options, have their own helpers for
 * reading and writing, which the forms spread together. A change to how a helper writes must be
 * matched in the one that reads.
 */
import { sameId, type Id } from '@/common/id'
import { readRecord } from '@/common/json'
import { daysOf } from './promotions'
import { numberField, ruleForm, type Choices } from './ruleForms'
import { readIds, type Dated, type Described, type Timed } from './rules'

type Range = [string, string] | null
type Times = [start: string | null, end: string | null]

/**
 * A range with only one end counts as none, so a half-filled row opens with an empty picker.
 */
const rangeOf = (start?: string | null, end?: string | null): Range =>
  start && end ? [start, end] : null

const dateColumns = (dates: Range) => ({
  start_date: dates?.[0] ?? null,
  end_date: dates?.[1] ?? null,
})

/**
 * Empty strings become null here too, unlike in dateColumns, which replaces only missing values.
 */
const timeColumns = (times: Times | null) => ({
  start_time: times?.[0] || null,
  end_time: times?.[1] || null,
})

/** Each type keeps its selection while another is shown; only the chosen one's is stored. */
export interface Scope {
  type: string
  categoryIds: Id[]
  dishIds: Id[]
}

/**
 * The stored ids belong to the stored type, so the other list starts empty; with "all" both do.
 */
function scopeOf(row: { scope_type?: string | null; scope_ids?: string | null }): Scope {
  const type = row.scope_type ?? 'all'
  const ids = readIds(row.scope_ids)
  return { type, categoryIds: type === 'category' ? ids : [], dishIds: type === 'dish' ? ids : [] }
}

const scopeProblem = ({ type, categoryIds, dishIds }: Scope) =>
  (type === 'category' && !categoryIds.length && '请选择适用分类') ||
  (type === 'dish' && !dishIds.length && '请选择适用菜品')

/**
 * A type without a list of its own, such as "all", finds no key here and stores "[]", whatever is
 * still selected under the other types.
 */
const scopeColumns = ({ type, categoryIds, dishIds }: Scope) => ({
  scope_type: type,
  scope_ids: JSON.stringify({ category: categoryIds, dish: dishIds }[type] ?? []),
})

/**
 * In the order of a week that starts on Monday, with Sunday's 0 last.
 */
export const everyDay = [1, 2, 3, 4, 5, 6, 0]

export interface Hours {
  dates: Range
  /** Both ends or, for the whole day, neither. */
  window: Times
  /** 0 is Sunday. */
  weekdays: number[]
}

/**
 * A row without the weekdays column gets every day, as a copy, so that editing one form can't
 * change the shared list.
 */
const hoursOf = (row: Partial<Dated & Timed> & { weekdays?: string | null }): Hours => ({
  dates: rangeOf(row.start_date, row.end_date),
  window: rangeOf(row.start_time, row.end_time) ?? [null, null],
  weekdays: row.weekdays === undefined ? [...everyDay] : readIds(row.weekdays).map(Number),
})

/**
 * Comparing the two negations catches exactly one missing end. Times compare as text: 22:00 to
 * 02:00 is refused because "02:00" sorts before "22:00", and equal ends are refused too.
 */
const hoursProblem = ({ dates, window: [start, end], weekdays }: Hours) =>
  (!dates && '请选择活动日期') ||
  (!start !== !end && '每日时段需同时填写开始和结束时间') ||
  // The cashier knows no window that runs past midnight.
  (!!start &&
    end! <= start &&
    '每日时段的结束时间必须晚于开始时间；跨过午夜请建两个活动，第二个从后一天的 00:00 开始') ||
  (!weekdays.length && '请选择适用星期')

const hoursColumns = ({ dates, window, weekdays }: Hours) => ({
  ...dateColumns(dates),
  ...timeColumns(window),
  weekdays: JSON.stringify(weekdays),
})

/**
 * Missing values give an enabled promotion with priority 0 that doesn't stack and is open to
 * non-members.
 */
const optionsOf = (row: Partial<Described & { status: number; member_only: number | null }>) => ({
  member_only: row.member_only === 1,
  stackable: row.stackable === 1,
  priority: numberField(row.priority ?? 0, 0),
  description: row.description ?? '',
  status: row.status ?? 1,
})

export type Options = ReturnType<typeof optionsOf>

/** Not every kind has these two. */
type ExtraOption = 'member_only' | 'priority'

/**
 * Writes the extras only when they are named, so a kind that lacks one of these columns is never
 * sent it. Number turns a flag into 0 or 1.
 */
const optionColumns = (options: Options, ...extras: ExtraOption[]) => ({
  stackable: Number(options.stackable),
  description: options.description,
  status: options.status,
  ...Object.fromEntries(extras.map((name) => [name, Number(options[name])])),
})

/** On a scope that only opens the door to the offer. */
export const wholeBillNote =
  '订单中只要有一道范围内的菜品，即按整单金额（不含不参与营销的套餐）计算是否满额'

export const fullReduceForm = ruleForm({
  kind: 'fullreduce',
  // The row has no scope type, so it is told from the dishes: an empty list means the whole menu.
  fieldsOf(row) {
    const dishIds = readIds(row.dish_ids)
    return {
      name: row.name ?? '',
      condition_amount: numberField(row.condition_amount, 100),
      reduce_amount: numberField(row.reduce_amount, 10),
      period: rangeOf(row.start_time, row.end_time),
      scope: { type: dishIds.length ? 'dish' : 'all', categoryIds: [], dishIds } as Scope,
      stackable: row.stackable === 1,
      status: row.status ?? 1,
    }
  },
  // Equal amounts are refused as well: 100 off from 100 would leave nothing to pay.
  problem: ({ period, scope, condition_amount, reduce_amount }) =>
    (!period && '请选择活动时间') ||
    scopeProblem(scope) ||
    (reduce_amount! >= condition_amount! && '减免金额必须小于门槛金额（不能出现"满10减100"）'),
  // Only the ids of the scope are stored. With "all" they are "[]", which fieldsOf reads back as
  // "all".
  rowOf: ({ period, scope, stackable, ...fields }) => ({
    ...fields,
    ...timeColumns(period),
    dish_ids: scopeColumns(scope).scope_ids,
    stackable: Number(stackable),
  }),
})

export const timeDiscountForm = ruleForm({
  kind: 'timediscount',
  fieldsOf: (row) => ({
    name: row.name ?? '',
    discount_rate: numberField(row.discount_rate, 0.8),
    hours: hoursOf(row),
    scope: scopeOf(row),
    options: optionsOf(row),
  }),
  problem: ({ hours, scope }) => hoursProblem(hours) || scopeProblem(scope),
  rowOf: ({ hours, scope, options, ...fields }) => ({
    ...fields,
    ...hoursColumns(hours),
    ...scopeColumns(scope),
    ...optionColumns(options, 'member_only', 'priority'),
  }),
})

/**
 * The dishes that stand in the given categories now; no categories give no dishes.
 */
export const dishesIn = ({ dishes }: Pick<Choices, 'dishes'>, categoryIds: Id[]): Id[] =>
  dishes
    .filter(({ category_id }) => categoryIds.some((id) => sameId(id, category_id)))
    .map(({ id }) => id)

export const secondHalfForm = ruleForm({
  kind: 'secondhalf',
  fieldsOf(row) {
    const categoryIds = readIds(row.category_ids)
    // Categories are looked at first, because a row saved by category carries its dishes as well
    // and would otherwise open as a list of dishes.
    const scope: Scope = categoryIds.length
      ? { type: 'category', categoryIds, dishIds: [] }
      : { type: 'dish', categoryIds, dishIds: readIds(row.dish_ids) }
    return {
      name: row.name ?? '',
      discount_rate: numberField(row.discount_rate, 0.5),
      scope,
      hours: hoursOf(row),
      options: optionsOf(row),
    }
  },
  // scopeProblem only tells whether the selection is empty; its message is replaced by one that
  // fits this kind.
  problem: ({ hours, scope }) =>
    hoursProblem(hours) ||
    (scopeProblem(scope) &&
      (scope.type === 'category' ? '请选择参与活动的分类' : '请选择参与活动的菜品')),
  // By category, both columns are filled: the categories, and the dishes they hold at the moment
  // of saving. By dish, the categories are emptied, since fieldsOf would take any left there as
  // the choice.
  rowOf({ scope: { type, categoryIds, dishIds }, hours, options, ...fields }, choices) {
    const byCategory = type === 'category'
    return {
      ...fields,
      dish_ids: JSON.stringify(byCategory ? dishesIn(choices, categoryIds) : dishIds),
      category_ids: JSON.stringify(byCategory ? categoryIds : []),
      ...hoursColumns(hours),
      ...optionColumns(options, 'member_only'),
    }
  },
})

export const memberDayForm = ruleForm({
  kind: 'memberday',
  fieldsOf: (row) => ({
    name: row.name ?? '',
    day_type: row.day_type ?? 'weekly',
    days: daysOf({ day_value: row.day_value ?? null }),
    discount_type: row.discount_type ?? 'rate',
    discount_value: numberField(row.discount_value, 0.9),
    scope: scopeOf(row),
    levelIds: readIds(row.member_levels),
    options: optionsOf(row),
  }),
  // The days mean weekdays or dates depending on day_type, and so does the message when none is
  // chosen.
  problem: ({ day_type, days, scope }) =>
    (!days.length && (day_type === 'weekly' ? '请选择会员日的星期' : '请选择会员日的日期')) ||
    scopeProblem(scope),
  // The days are stored as text joined by commas, such as "1,3", while scope and levels are stored
  // as JSON.
  rowOf: ({ days, scope, levelIds, options, ...fields }) => ({
    ...fields,
    day_value: days.join(','),
    ...scopeColumns(scope),
    member_levels: JSON.stringify(levelIds),
    ...optionColumns(options, 'priority'),
  }),
})

/** All four keys are stored, in this order, whatever the gift's type. */
export function giftValuesOf(stored?: string | null) {
  // Points that are missing, zero or not a number become 100.
  const { dish_id, coupon_id, points, gift_name } = readRecord(stored)
  return {
    dish_id: (dish_id ?? null) as Id | null,
    coupon_id: (coupon_id ?? null) as Id | null,
    points: (Number(points) || 100) as number | null,
    gift_name: String(gift_name ?? ''),
  }
}

export const fullGiftForm = ruleForm({
  kind: 'fullgift',
  fieldsOf: (row) => ({
    name: row.name ?? '',
    condition_amount: numberField(row.condition_amount, 100),
    scope: scopeOf(row),
    gift_type: row.gift_type ?? 'dish',
    gift: giftValuesOf(row.gift_value),
    gift_quantity: (row.gift_quantity || 1) as number | null,
    limit_per_order: (row.limit_per_order || 1) as number | null,
    dates: rangeOf(row.start_date, row.end_date),
    options: optionsOf(row),
  }),
  // Only the value that belongs to the chosen gift type is checked; the others may stay empty and
  // are stored along with it.
  problem: ({ gift_type: type, gift, scope }) =>
    (type === 'dish' && gift.dish_id == null && '请选择赠送的菜品') ||
    (type === 'coupon' && gift.coupon_id == null && '请选择赠送的优惠券') ||
    (type === 'points' && (gift.points ?? 0) < 1 && '请设置赠送的积分数量') ||
    (type === 'gift' && !gift.gift_name && '请输入礼品名称') ||
    scopeProblem(scope),
  // An emptied quantity or limit is null and is stored as 1.
  rowOf: ({ scope, gift, dates, options, ...fields }) => ({
    ...fields,
    ...scopeColumns(scope),
    gift_value: JSON.stringify(gift),
    gift_quantity: fields.gift_quantity ?? 1,
    limit_per_order: fields.limit_per_order ?? 1,
    ...dateColumns(dates),
    ...optionColumns(options, 'member_only', 'priority'),
  }),
})
