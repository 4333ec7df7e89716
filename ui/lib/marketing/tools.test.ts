/*
 * Checks the marketing tools against small sets of activities and orders: conflict detection, the
 * calendar, the price simulator and the effect figures. The tools that read stored data run their
 * real SQL on a migrated database, made anew before each test, while the simulator gets plain
 * objects. Expected figures are worked out by hand from the rows a test adds, so a changed row or
 * default means redoing the sums below it.
 */
import { beforeEach, describe, expect, test } from 'vitest'
import { formatLocalDate } from '@/common/time'
import type { Connection } from '@/host/db/connection'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import type { SqlRow } from '@/ui/lib/sql'
import { monthGrid } from './calendar'
import { detectActivityConflicts } from './conflicts'
import { loadActivityEffectStats } from './effect'
import { readEnabledActivities } from './rules'
import { simulateDiscountStack, type SimulatedOrder } from './simulator'

let db: Connection
let sales: ReturnType<typeof salesOf>

beforeEach(() => {
  db = migratedDatabase()
  sales = salesOf(db)
})

/**
 * The default period starts and ends in the middle of a day and crosses a month's end; both the
 * conflict and the calendar cases depend on these dates.
 */
const fullReduction = (row: SqlRow) =>
  sales.add('full_reduce_activities', {
    name: '满减',
    condition_amount: 100,
    reduce_amount: 10,
    start_time: '2020-01-31 18:00:00',
    end_time: '2020-02-02 10:00:00',
    ...row,
  })
const timeDiscount = (row: SqlRow) =>
  sales.add('time_discounts', { name: '折扣', discount_rate: 0.8, ...row })

describe('conflicts', () => {
  // `untilThen` ends on the date the reduction starts at 18:00, which must count as an overlap;
  // `before` ends one day sooner, so there only shared dishes can be reported.
  const untilThen = { start_date: '2020-01-01', end_date: '2020-01-31' }
  const before = { ...untilThen, end_date: '2020-01-30' }
  const otherDish = { scope_type: 'dish', scope_ids: '[5]' }

  // Overlap in both time and dishes gives the first text, one of them alone its own text, and
  // neither gives nothing. Category 3 has the number of a dish in the reduction but must not be
  // taken for it. The discount with hours but no dates counts as running without end.
  test.each<[SqlRow, string | undefined]>([
    [untilThen, '活动时间重叠且涉及相同菜品，可能导致优惠叠加计算复杂'],
    [before, '涉及相同菜品：其中一个适用于全部菜品'],
    [{ ...before, scope_type: 'category', scope_ids: '[901]' }, '涉及相同菜品：2 个菜品重叠'],
    [{ ...before, scope_type: 'category', scope_ids: '[3]' }, undefined],
    [
      { ...untilThen, ...otherDish },
      '活动时间存在重叠：2020-01-31 ~ 2020-02-02 与 2020-01-01 ~ 2020-01-31',
    ],
    [
      { ...otherDish, start_time: '11:00', end_time: '14:00' },
      '活动时间存在重叠：其中一个为长期有效活动',
    ],
    [{ status: 0 }, undefined],
  ])('a full reduction on two dishes against %j', async (discount, detail) => {
    db.exec(`INSERT INTO dish_categories (id, name) VALUES (901, '茶饮');
             INSERT INTO dishes (id, name, price, category_id) VALUES (3, 'a', 1, 901), (4, 'b', 1, 901)`)
    // One id is a number and the other a text; both must be recognised, or the category case would
    // not find 2 dishes.
    fullReduction({ dish_ids: '[3,"4"]' })
    timeDiscount(discount)
    // `toMatchObject` also compares the length of arrays, so an empty expectation fails on any
    // conflict found.
    const found = await detectActivityConflicts(queryRowsOf(db))
    expect(found).toMatchObject(detail ? [{ title: '满减 与 折扣', detail }] : [])
  })

  test('are not denied when a kind can not be read', async () => {
    // With its table gone the query fails, and that must reach the caller instead of passing for
    // an empty list of conflicts.
    db.exec('DROP TABLE time_discounts')
    await expect(detectActivityConflicts(queryRowsOf(db))).rejects.toThrow('time_discounts')
  })
})

test('the calendar marks six weeks from a Sunday, also beyond the month', async () => {
  fullReduction({})
  // The 30th does not exist in February, so the grid shows this day once in January and the 1st in
  // both February and March.
  const memberDay = { name: '会员日', day_type: 'monthly', day_value: '1,30', discount_value: 0.9 }
  sales.add('member_day_activities', memberDay)
  // Months count from 0, so this is February 2020, a leap month of 29 days that starts on a
  // Saturday. Six weeks from Sunday 26 January end on 7 March.
  const cells = monthGrid(new Date(2020, 1, 15), await readEnabledActivities(queryRowsOf(db)))
  const daysOf = (kind: string) =>
    cells
      .filter(({ activities }) => activities.some(({ type }) => type === kind))
      .map(({ date }) => formatLocalDate(date).slice(5))
  expect([cells[0].date, cells.at(-1)!.date]).toEqual([new Date(2020, 0, 26), new Date(2020, 2, 7)])
  expect(cells.filter((cell) => !cell.isOtherMonth)).toHaveLength(29)
  // Whole days are marked, although the activity starts at 18:00 on the first and ends at 10:00 on
  // the last.
  expect(daysOf('fullreduce')).toEqual(['01-31', '02-01', '02-02'])
  expect(daysOf('memberday')).toEqual(['01-30', '02-01', '03-01'])
})

describe('the simulator', () => {
  // The threshold doubles as the id, so the reductions of one case need different thresholds.
  const reduction = (from: number, off: number, stackable = 0, dish_ids = '[]') => ({
    id: from,
    name: '',
    condition_amount: from,
    reduce_amount: off,
    stackable,
    dish_ids,
    status: 1,
  })
  const cash = (discount_value: number, stackable = 0) => ({
    type: 'cash',
    discount_value,
    stackable,
  })
  const memberLevel = { discount: 0.9 }
  const withReductions = (...fullReduceActivities: ReturnType<typeof reduction>[]) => ({
    fullReduceActivities,
  })

  // Each case holds the order, the sum to pay and the endings of the verdicts. On 200 the member's
  // rate is worth 20, so a coupon of 20 ties and the order discount wins. Likewise 9.3 tenths
  // makes 14 off, which ties with the reduction of 14, and the reduction wins. In the case of
  // three reductions 20 off leaves 180, short of 190 but past 50, so 25 comes off.
  test.each<[Partial<SimulatedOrder>, number, string[]]>([
    [{ memberLevel, ...withReductions(reduction(150, 20, 1)) }, 160, []],
    [{ memberLevel, ...withReductions(reduction(100, 10)) }, 180, ['满减落败']],
    [{ memberLevel, ...withReductions(reduction(100, 30)) }, 170, ['整单折扣落败']],
    [{ memberLevel, coupon: cash(30) }, 170, ['整单折扣落败']],
    [{ memberLevel, coupon: cash(20) }, 180, ['券落败']],
    [{ memberLevel, coupon: cash(30, 1) }, 150, ['全部生效']],
    [
      { memberLevel, coupon: cash(30), ...withReductions(reduction(100, 10, 1)) },
      150,
      ['优惠券生效', '^满减可叠加：整单折扣与优惠券全部生效'],
    ],
    [withReductions(reduction(200, 20, 1), reduction(190, 9), reduction(50, 5)), 175, []],
    [withReductions(reduction(50, 5), { ...reduction(200, 99), status: 0 }), 195, []],
    [withReductions(reduction(50, 5), reduction(100, 10)), 190, []],
    [withReductions(reduction(200, 20, 0, '[1]'), reduction(50, 5)), 195, ['无菜品明细）']],
    [withReductions(reduction(200, 20), reduction(50, 5, 0, '[1]')), 180, []],
    [{ coupon: cash(30, 1), ...withReductions(reduction(100, 10, 1)) }, 160, []],
    [{ coupon: cash(30, 1), ...withReductions(reduction(100, 10)) }, 170, ['优惠券生效']],
    [
      { coupon: { ...cash(9.3), type: 'discount' }, ...withReductions(reduction(100, 14)) },
      186,
      ['满减生效'],
    ],
    [{ coupon: cash(300) }, 0, []],
  ])('prices ¥200 with %j at %d', (order, paid, endings) => {
    const result = simulateDiscountStack({ orderAmount: 200, fullReduceActivities: [], ...order })
    expect(result.finalAmount).toBeCloseTo(paid, 6)
    // The pattern is tied to the end of the verdict; an ending that itself begins with `^` must
    // match the whole text. The number and order of verdicts count too.
    expect(result.verdicts).toEqual(endings.map((end) => expect.stringMatching(`${end}$`)))
  })
})

// Revenue is 85 + 100 for the two orders in the period, less the refunds of 20 and 5 made in it:
// 160, and 160 / 25 gives the roi of 6.4. The order with two promotions counts once in the total
// but under both kinds.
test('effects count orders by their day, refunds by theirs, and a member once', async () => {
  const attribute = (order_no: string, activity_type: string, discount_amount: number) =>
    sales.add('order_activities', { order_no, activity_type, activity_id: 1, discount_amount })
  db.exec("INSERT INTO members (id, phone) VALUES (7, '7')")
  sales.order('old', '2019-12-31 23:59:59', 50)
  attribute('old', 'fullreduce', 9)
  // The order lies before the period but its refund inside, so 20 comes off revenue without adding
  // an order or a discount.
  sales.refund('old', '2020-01-02 10:00:00', 20)
  sales.order('both', '2020-01-01 12:00:00', 85, { member_id: 7 })
  attribute('both', 'fullreduce', 10)
  attribute('both', 'coupon', 5)
  sales.dishRefund('both', '2020-01-03 10:00:00', 5)
  sales.order('later', '2020-03-31 23:59:59', 100, { member_id: 7 })
  attribute('later', 'fullreduce', 10)
  // One second after the period's last order, this refund falls on the next day and must not
  // count.
  sales.refund('later', '2020-04-01 00:00:00', 100)
  sales.order('open', '2020-01-01 12:00:00', 70, { status: 'cancelled' })
  attribute('open', 'coupon', 5)
  // Without a promotion, neither this order nor its refund may touch the figures.
  sales.order('plain', '2020-01-01 12:00:00', 70)
  sales.refund('plain', '2020-01-02 10:00:00', 7)

  expect(
    await loadActivityEffectStats(queryRowsOf(db), ['2020-01-01', '2020-03-31']),
  ).toMatchObject({
    totalOrders: 2,
    totalDiscount: 25,
    totalRevenue: 160,
    roi: 6.4,
    promotions: [
      { type: 'fullreduce', order_count: 2, customer_count: 1, revenue: 160, avg_spend: 180 },
      { type: 'coupon', order_count: 1, discount_amount: 5, revenue: 80, roi: 16 },
    ],
    trend: [
      { date: '2020-01-01', value: 15 },
      { date: '2020-03-31', value: 10 },
    ],
  })
})

// Both names share activity id 1, so rows must be told apart by name. The first earns 900 + 110
// less refunds of 100 + 10, which is 900; its average is the member's 110 - 10 alone.
test('only members count in what a member spends, and a refund comes off one name of a promotion', async () => {
  const sell = (order_no: string, activity_name: string, amount: number, row = {}) => {
    sales.order(order_no, '2020-01-01 12:00:00', amount, row)
    sales.add('order_activities', {
      order_no,
      activity_type: 'fullreduce',
      activity_id: 1,
      activity_name,
      discount_amount: amount / 10,
    })
  }
  db.exec("INSERT INTO members (id, phone) VALUES (7, '7')")
  sell('guest', '满减', 900)
  sell('member', '满减', 110, { member_id: 7 })
  sell('renamed', '新年满减', 300)
  sales.refund('guest', '2020-01-02 10:00:00', 100)
  sales.refund('member', '2020-01-02 10:00:00', 10)

  const { promotions } = await loadActivityEffectStats(queryRowsOf(db), [
    '2020-01-01',
    '2020-01-31',
  ])
  expect(promotions).toMatchObject([
    { name: '满减', revenue: 900, customer_count: 1, avg_spend: 100 },
    { name: '新年满减', revenue: 300, customer_count: 0, avg_spend: 0 },
  ])
})
