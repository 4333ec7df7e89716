/*
 * Runs the report loaders against a freshly migrated database and compares their results with
 * figures worked out by hand. Each test writes its orders, lines, refunds or coupons through
 * `sales` and reads them back through `query`, both on the same database. Most fixtures put rows
 * that must count beside rows that must not, often with large amounts, so that a wrong filter
 * shows at once in the sums.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import type { QueryRows } from '@/common/sql'
import { migratedDatabase, queryRowsOf } from '@/testing/database'
import { salesOf } from '@/testing/sales'
import { orderIdOf } from '@/ui/lib/sql'
import { loadHourlyDistribution, loadSpendingDistribution } from './analysis'
import { loadDashboardStats } from './dashboard'
import { loadDishAdditionStats, loadDishRefundStats } from './dishChanges'
import { gradeDishes, queryDishSales } from './dishSales'
import { drillDownSource, type DrillDown } from './drillDown'
import { loadMarketingEffectStats } from './marketingEffect'
import { collectReportExportData, type ExportRequest } from './reportExport'
import { addDays, type Span } from './span'

const year: Span = ['2025-01-01', '2025-12-31']
/**
 * The two usual moments lie four months apart, so that figures for the year have to be joined from
 * distant parts of it.
 */
const march = '2025-03-03 12:00:00'
const july = '2025-07-07 12:00:00'
/**
 * One more than 2 to the power of 53, which a JavaScript number cannot hold: it would become
 * 9007199254740992. It is a string so that an id turned into a number on the way fails the test.
 */
const largeId = '9007199254740993'

let query: QueryRows
let sales: ReturnType<typeof salesOf>

// A new database for each test, so no rows carry over and fixed ids can be used again.
beforeEach(() => {
  const db = migratedDatabase()
  query = queryRowsOf(db)
  sales = salesOf(db)
})

it("counts the day's new members and the tables in use for the dashboard", async () => {
  // Only the middle time lies on 3 March. The first is ten minutes too early, and the last, at
  // midnight exactly, already belongs to the next day.
  const times = ['2025-03-02 23:50:00', '2025-03-03 00:10:00', '2025-03-04 00:00:00']
  for (const created_at of times) sales.add('members', { phone: created_at, created_at })
  // The index serves as the table number. The table with status 3 appears in none of the three
  // counts expected below.
  for (const [number, status] of [0, 0, 1, 3].entries()) sales.add('tables', { number, status })
  expect(await loadDashboardStats(query, '2025-03-03')).toMatchObject({
    newMembers: 1,
    free: 2,
    occupied: 1,
    reserved: 0,
  })
})

describe('dishes', () => {
  it('adds up what was sold, without returned and given lines', async () => {
    sales.order('A', march, 0)
    sales.order('B', july, 0)
    // An order that is only confirmed does not count. Its line of 500 would bring dish 1 into the
    // result.
    sales.order('open', july, 0, { status: 'confirmed' })
    sales.line('A', largeId, 10, 0.1)
    // Null flags must pass as not returned and not given away, which a plain `<>` in SQL would not
    // do. The quantities 0.1 and 0.2 add up to 0.30000000000000004 in floats and must come out as
    // 0.3, and the later name must win.
    sales.line('B', largeId, 10, 0.2, { dish_name: '新名', status: null, is_gift: null })
    sales.line('A', 0, 4)
    sales.line('B', 0, 5)
    sales.line('open', 1, 500)
    // One line for each flag, so that each has to exclude its line by itself.
    for (const flag of [{ status: 2 }, { is_returned: 1 }, { is_gift: 1 }] as object[]) {
      sales.line('A', 1, 500, 1, { ...flag })
    }
    // Dish 0 gathers 4 + 5 = 9 and leads, ahead of the large id with 10 × 0.1 + 10 × 0.2 = 3.
    expect(await queryDishSales(query, year)).toEqual([
      { id: 0, name: '菜0', quantity: 2, amount: 9 },
      { id: largeId, name: '新名', quantity: 0.3, amount: 3 },
    ])
  })

  // A dish that reaches exactly 80 % is still an A, and a single dish is at 100 % and so a C. In
  // the last row 1.85 + 1.6 + 1.35 = 4.80 of 6.00 is exactly 80 %, and 5.70 is exactly 95 %;
  // adding up rounded or floating shares could miss either limit.
  it.each([
    [[50], 'C'],
    [[80, 20], 'AC'],
    [[85, 15], 'BC'],
    [[1.85, 1.6, 1.35, 0.9, 0.3], 'AAABC'],
  ])('grades %j as %s', (amounts, grades) => {
    const dishes = amounts.map((amount, id) => ({ id, name: '', quantity: 1, amount }))
    expect(gradeDishes(dishes).reduce((all, dish) => all + dish.grade, '')).toBe(grades)
  })
})

describe('analysis', () => {
  it('sorts orders into bands by their stored amount', async () => {
    // 19.99 and 20 lie on either side of the limit between the first two bands.
    for (const amount of [19.99, 20, 500]) sales.order(`M${amount}`, march, amount)
    sales.order('huge', july, 999_999)
    sales.order('J', july, 60)
    // Leaves 45 of the 60, so the second band holds 20 + 45 = 65.
    sales.dishRefund('J', july, 15)

    const spending = await loadSpendingDistribution(query, year)
    // The order of 999,999 shows in the maximum but in no band, and the shares are of the four
    // orders that have one: 1 ÷ 4 = 25 %.
    expect(spending).toMatchObject({ minAmount: 19.99, maxAmount: 999_999 })
    expect(spending.bands.map((band) => [band.count, band.totalAmount, band.percentage])).toEqual([
      [1, 19.99, 25],
      [2, 65, 50],
      [0, 0, 0],
      [0, 0, 0],
      [0, 0, 0],
      [1, 500, 25],
    ])
    // For July the average is (999,999 + 45) ÷ 2 = 500,022, so here the huge order does count.
    expect(spending.days).toEqual([
      { date: '2025-03-03', avgAmount: expect.closeTo(180) },
      { date: '2025-07-07', avgAmount: 500_022 },
    ])
  })

  it('marks all busiest hours and names the first, and none without orders', async () => {
    const peaks = async () => {
      const { peakHour, hours } = await loadHourlyDistribution(query, year)
      return [peakHour, hours.filter((hour) => hour.isPeak).map(({ hour }) => hour)]
    }
    // Without orders all hours tie at zero, yet none may be marked as busiest; the hour named is
    // then 0.
    expect(await peaks()).toEqual([0, []])
    // Hours 18 and 9 get two orders each, on different days, and 12 gets one. Each text is both
    // the order number and part of its time.
    for (const time of ['03-03 18', '07-07 18', '03-03 09', '03-04 09', '03-03 12']) {
      sales.order(time, `2025-${time}:00:00`, 10)
    }
    // Both hours are marked, but the earlier one is named, although 18 was stored first.
    expect(await peaks()).toEqual([9, [9, 18]])
  })
})

it.each<Pick<DrillDown, 'type' | 'key'>>([
  { type: 'payment', key: 'card' },
  { type: 'dish', key: largeId },
  { type: 'member', key: largeId },
])('pages through the orders behind a $type, across the pieces of a year', async (subject) => {
  sales.add('members', { id: largeId, phone: '138' })
  const own = { pay_method: 'card', member_id: largeId }
  const numbers = Array.from({ length: 45 }, (_, index) => `N${index}`)
  // One order every three days, going back from 31 December to 21 August, so `N0` is the newest
  // and `numbers` is already in the expected order.
  for (const [index, no] of numbers.entries()) {
    sales.order(no, `${addDays('2025-12-31', -3 * index)} 12:00:00`, 10, own)
    sales.line(no, largeId, 10)
  }
  // Matches the subject in all but its status, so it would make the count 46 if cancelled orders
  // came through.
  sales.order('cancelled', july, 10, { ...own, status: 'cancelled' })
  sales.line('cancelled', largeId, 10)
  // Counts as an order but has another pay method, dish and member than the subject.
  sales.order('other', july, 10)
  sales.line('other', 1, 10)

  const source = drillDownSource(query, { ...subject, span: year, name: '' })
  // Must come before `rows`: the count notes the pieces that `rows` walks through, and without it
  // every page would be empty.
  expect(await source.count()).toBe(45)
  // The last page starts at 40 and has just the 5 orders that are left.
  for (const offset of [0, 20, 40]) {
    const page = await source.rows(20, offset)
    expect(page.map((row) => row.order_no)).toEqual(numbers.slice(offset, offset + 20))
  }
})

it("leaves 抹零 and points out of a day's discounts", async () => {
  // The bill fell by 100 - 83 = 17. Without the 2 wiped off and the 5 paid in points, 10 remain as
  // discounts.
  sales.order('A', march, 83, {
    original_amount: 100,
    wipe_zero_amount: 2,
    points_deduction_amount: 5,
  })
  const source = drillDownSource(query, { type: 'date', span: year, name: '' })
  // Called only for its effect, as `rows` needs the pieces it notes.
  await source.count()
  expect(await source.rows(20, 0)).toMatchObject([{ discounts: 10 }])
})

describe('export', () => {
  // Drops the row of titles from each sheet and puts the sheet's name in its place.
  async function collect(sections: ExportRequest['sections'], format: ExportRequest['format']) {
    const sheets = await collectReportExportData(query, { span: year, sections, format }, () => {})
    return sheets.map(({ name, rows }) => [name, ...rows.slice(1)])
  }

  beforeEach(() => {
    sales.add('members', { id: 1, phone: '138' })
    // Ordered the year before but refunded within the span: the order must stay out of the
    // turnover while its refund counts. It also gives every workbook here a refund to list.
    sales.order('old', '2024-12-31 12:00:00', 80, { member_id: 1 })
    sales.refund('old', '2025-03-03 22:10:00', 30, { refund_no: 'RFold' })
  })

  it('lists the chosen sections that have rows, in their order, and always the refunds', async () => {
    // A fully refunded order keeps its place in the gross figures, which come to 100 + 20.50.
    sales.order('A', march, 100, { status: 'refunded', refunded_amount: 100 })
    // A null refund must be listed as 0.
    sales.order('B', july, 20.5, { refunded_amount: null })
    // The sections are chosen out of order and come back in the fixed one. The dishes are missing
    // because no lines were stored. The net amount is 120.50 - 30 = 90.50, and the average 120.50
    // ÷ 2 = 60.25.
    expect(await collect(['hourly', 'dishes', 'orders', 'summary'], 'xlsx')).toEqual([
      [
        '统计概览',
        ['统计时段', '2025-01-01 至 2025-12-31'],
        ['订单数（毛额口径）', 2],
        ['营业毛额（按下单日）', '¥120.50'],
        ['退款金额（按发生日）', '¥30.00（1 笔）'],
        ['营业额（净额）', '¥90.50'],
        ['平均客单价（毛额）', '¥60.25'],
      ],
      ['订单明细', ['B', july, 'cash', 20.5, 0, 20.5, 0], ['A', march, 'cash', 100, 0, 100, 100]],
      ['时段分析', [12, 2, 120.5]],
      ['退款明细', ['2025-03-03', '2025-03-03 22:10:00', 'old', 'cash', 30, 'RFold']],
    ])
  })

  it('lists what each order cost, got off, paid and got back as its bill says it', async () => {
    const fee = { fee_name: '茶位费', fee_type: 'fixed', amount: 8 }
    // The stored discount is 0, yet the sheet must show 20: 100 and the fee of 8 make 108, of
    // which 88 was paid. The dish returned later changes neither figure and appears only as 30
    // given back.
    sales.order('A', march, 88, { original_amount: 100, discount_amount: 0 })
    sales.add('order_additional_fees', { order_id: orderIdOf('A'), order_no: 'A', ...fee })
    sales.dishRefund('A', march, 30)
    // Here 68 + 5 - 65 = 8: the service fee enters the sum, but the separate fee of 8 stored for
    // this order does not.
    sales.order('B', july, 65, {
      original_amount: 68,
      remark: '[在线-外送]',
      service_fee: 5,
    })
    sales.add('order_additional_fees', { order_id: orderIdOf('B'), order_no: 'B', ...fee })
    const [[, ...orders]] = await collect(['orders'], 'xlsx')
    expect(orders).toEqual([
      ['B', july, 'cash', 68, 8, 65, 0],
      ['A', march, 'cash', 100, 20, 88, 30],
    ])
  })

  it('takes the first list that has rows for CSV, and never the other sections', async () => {
    // Orders take precedence, but the year has none, so the members follow. The only one has no
    // name, hence the phone twice, and is at -30 because just the refund falls within the span.
    expect(await collect(['members', 'orders'], 'csv')).toEqual([['会员消费', ['138', '138', -30]]])
    // Neither section can be a CSV, and the refunds are not added in their place.
    expect(await collect(['summary', 'payments'], 'csv')).toEqual([])
  })
})

describe('statistics', () => {
  it('tells what returned dishes cost, by reason and by dish', async () => {
    sales.order('A', march, 0)
    sales.returnedDish('A', march, 10, { cost_amount: 4, refund_reason: '太咸' })
    // An empty reason has to join the one below, which is given none, under 未填写: 10 + 30 = 40.
    sales.returnedDish('A', march, 10, { cost_amount: 6, refund_reason: '', dish_name: '鱼' })
    sales.returnedDish('A', july, 30, { cost_amount: 10, is_served: 1, dish_name: '鱼' })
    // The costs are 4 + 6 + 10 = 20, half of it for the served dish. For 鱼 the cost rate is (6 +
    // 10) ÷ (10 + 30) = 40 %.
    expect(await loadDishRefundStats(query, year)).toMatchObject({
      totalCount: 3,
      totalCost: 20,
      unservedCount: 2,
      servedCost: 10,
      costRecoveryRate: 50,
      reasons: [
        { reason: '未填写', count: 2, amount: 40, percentage: expect.closeTo(66.67) },
        { reason: '太咸' },
      ],
      dishes: [{ dish_name: '鱼', count: 2, costRate: 40 }, { count: 1 }],
    })
  })

  it('counts an order with additions once, and the additions by meal', async () => {
    sales.order('A', march, 0, { id: 1 })
    sales.order('B', march, 0)
    // The index is the price, so with two of each the amounts are 0, 2 and 4. The times try the
    // limit between breakfast and lunch, and an hour outside all meals.
    for (const [price, time] of ['03-03 10:59', '03-03 11:00', '07-07 14:30'].entries()) {
      const addition = { dish_name: '菜', quantity: 2, price, add_time: `2025-${time}:00` }
      sales.add('order_item_additions', { order_id: 1, ...addition })
    }
    // All three additions belong to one of the two orders: an average of 6 ÷ 1 and a share of 50
    // %. The periods are ranked by amount, so 14:30 with its 4 comes first.
    expect(await loadDishAdditionStats(query, year)).toMatchObject({
      totalCount: 1,
      avgAmount: 6,
      orderPercentage: 50,
      dishes: [{ count: 3, quantity: 6 }],
      periods: [{ period: '其他时段' }, { period: '午餐(11-13点)' }, { period: '早餐(6-10点)' }],
    })
  })

  it('works out from the stored amounts what was given away', async () => {
    const points = { points_deduction_amount: 3, points_used: 300 }
    // With the fee of 2 below, 102 - 82 = 20 came off. Less 3 for points and 5 for the stored
    // discount, 12 are left for promotions.
    sales.order('A', march, 82, { id: 1, original_amount: 100, discount_amount: 5, ...points })
    const fee = { fee_name: '茶', fee_type: 'fixed', amount: 2 }
    sales.add('order_additional_fees', { order_id: orderIdOf('A'), order_no: 'A', ...fee })
    // In floats 0.1 + 0.2 - 0.3 is slightly above 0; unrounded, this order would count as
    // promoted.
    sales.order('noise', july, 0.3, { original_amount: 0.1, service_fee: 0.2 })
    // Costs more than its list price. The difference must count as 0 and not lower the sum.
    sales.order('dearer', july, 60, { original_amount: 50 })
    sales.order('free', july, 0, { original_amount: 40, pay_method: 'free' })
    // The rate is in tenths, so 8.5 takes off 15 %: 20 × 2 × 1.5 ÷ 10 = 6.
    sales.line('A', 1, 20, 2, { discount_rate: 8.5 })
    sales.line('A', 1, 7, 2, { is_gift: 1 })
    // Both a gift and discounted, but its status keeps it out of both figures.
    sales.line('A', 1, 500, 1, { is_gift: 1, discount_rate: 5, status: 2 })

    // The promotions are 12 from `A` and 40 from the free order. Their average order is (82 + 0) ÷
    // 2 = 41, as the free one is stored at 0.
    expect(await loadMarketingEffectStats(query, year)).toEqual({
      orderDiscounts: { count: 1, amount: 5 },
      promotions: { count: 2, amount: 52 },
      avgPromotedOrder: 41,
      freeOrders: { count: 1, amount: 40 },
      pointsDeductions: { count: 1, amount: 3 },
      pointsUsed: 300,
      itemDiscounts: { count: 1, amount: 6 },
      gifts: { count: 1, amount: 14 },
      coupons: [],
    })
  })

  it('values a discount coupon by what it took off, and a cash coupon by its face', async () => {
    sales.add('members', { id: 1, phone: '138' })
    sales.add('coupons', { id: 91, name: '九折券', type: 'discount', discount_value: 9 })
    // Name, type and value all differ from what the member's own coupon holds below, and the
    // member's must win.
    sales.add('coupons', { id: 92, name: '改名了', type: 'discount', discount_value: 8 })
    sales.order('A', march, 0, { id: 1 })
    // Belongs to the same order, but is no coupon; its 1 must not be taken for the coupon's value.
    sales.add('order_activities', {
      order_no: 'A',
      activity_type: 'fullreduce',
      discount_amount: 1,
    })
    sales.add('order_activities', { order_no: 'A', activity_type: 'coupon', discount_amount: 12 })
    const used = { member_id: 1, status: 1, used_at: march }
    sales.add('member_coupons', { ...used, coupon_id: 91, order_id: 1 })
    // Used without an order, so nothing is known of what it took off: it counts as a use and adds
    // 0, which gives 12 ÷ 2 = 6 on average.
    sales.add('member_coupons', { ...used, coupon_id: 91, used_at: july })
    // Not used, as its status is 0, and so not counted.
    sales.add('member_coupons', { ...used, coupon_id: 91, status: 0 })
    const face = { coupon_name: '五元券', coupon_type: 'cash', discount_value: 5 }
    sales.add('member_coupons', { ...used, coupon_id: 92, ...face })

    expect((await loadMarketingEffectStats(query, year)).coupons).toEqual([
      { name: '九折券', count: 2, amount: 12, average: 6 },
      { name: '五元券', count: 1, amount: 5, average: 5 },
    ])
  })
})
