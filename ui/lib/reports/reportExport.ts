/*
 * Turns the report's queries into the sheets of an export. Each plan pairs a sheet's titles and
 * widths with a `read` that gives its rows, and `collectReportExportData` runs the chosen plans
 * one after another, puts the titles on top and reports progress. Workbooks follow a fixed order
 * of sections and end with the refunds, while CSV gets a single list.
 */
import { yuanText } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import type { CellValue } from '@/ui/lib/spreadsheets/exportColumns'
import { queryDishSales } from './dishSales'
import {
  countedOrdersSql,
  countedRefundsSql,
  daySql,
  grossSql,
  queryHourlyRevenue,
  queryOrderCount,
  queryRevenueByPayMethod,
  queryRevenueSummary,
  queryTopMembersByRevenue,
  reductionSql,
  returnedSql,
} from './revenue'
import { LIST_DAYS, readInPieces, type Span } from './span'

type OnProgress = (share: number) => void

interface SheetPlan {
  name: string
  /** Each title with its width in characters. */
  columns: Record<string, number>
  /**
   * Each row must hold its cells in the order of `columns`, as nothing else ties a value to its
   * title. `onProgress` takes the share of this sheet alone, from 0 to 1; a plan may ignore it.
   */
  read(query: QueryRows, span: Span, onProgress: OnProgress): Promise<CellValue[][]>
}

/**
 * The cells come in the order in which the SELECT names its columns, so a change there must be
 * matched in the plan's titles.
 */
const cellsOf = (rows: object[]): CellValue[][] => rows.map((row) => Object.values(row))

const plans = {
  summary: {
    name: '统计概览',
    columns: { 统计项: 24, 数值: 28 },
    async read(query, span) {
      // The rows below are fixed, so this sheet is never dropped as empty, even for a span without
      // orders.
      const summary = await queryRevenueSummary(query, span)
      return [
        ['统计时段', span.join(' 至 ')],
        ['订单数（毛额口径）', summary.orderCount],
        ['营业毛额（按下单日）', yuanText(summary.grossAmount)],
        ['退款金额（按发生日）', `${yuanText(summary.refundAmount)}（${summary.refundCount} 笔）`],
        ['营业额（净额）', yuanText(summary.netAmount)],
        ['平均客单价（毛额）', yuanText(summary.avgOrderAmount)],
      ]
    },
  },
  orders: {
    name: '订单明细',
    columns: { 订单号: 22, 下单时间: 21, 支付方式: 12, 原价: 12, 优惠: 12, 实付: 12, 已退金额: 12 },
    async read(query, span, onProgress) {
      // What went back for a returned dish counts on both sides, as in the turnover.
      const sql = `SELECT order_no, order_time, pay_method,
                          ROUND(COALESCE(original_amount, 0) + ${returnedSql()}, 2) AS original,
                          ${reductionSql} AS reduction,
                          ROUND(${grossSql()}, 2) AS paid,
                          ROUND(COALESCE(refunded_amount, 0) + ${returnedSql()}, 2) AS refunded
                   FROM orders o WHERE ${countedOrdersSql} ORDER BY order_time, id`
      const orders = await readInPieces<object>(query, span, sql, { days: LIST_DAYS, onProgress })
      // The pieces arrive oldest first, and so do the rows within them; turning the whole list
      // round puts the latest order on top.
      return cellsOf(orders).reverse()
    },
  },
  dishes: {
    name: '菜品销售',
    columns: { 菜品名称: 24, 销量: 12, 销售额: 14 },
    read: async (query, span) =>
      (await queryDishSales(query, span)).map((dish) => [dish.name, dish.quantity, dish.amount]),
  },
  members: {
    name: '会员消费',
    columns: { 会员: 16, 手机号: 16, 消费金额: 14 },
    async read(query, span) {
      // At most 10,000 members are listed.
      const members = await queryTopMembersByRevenue(query, span, 10_000)
      // A member without a name is listed by phone number, which then stands in both columns.
      return members.map(({ name, phone, amount }) => [name || phone, phone, amount])
    },
  },
  payments: {
    name: '支付统计',
    columns: { 支付方式: 12, 收款金额: 14, 退款金额: 14, 金额: 14 },
    async read(query, span) {
      const methods = await queryRevenueByPayMethod(query, span)
      return methods.map((row) => [row.pay_method, row.grossAmount, row.refundAmount, row.amount])
    },
  },
  hourly: {
    name: '时段分析',
    columns: { 时段: 8, 订单数: 10, 销售额: 14 },
    read: async (query, span) =>
      (await queryHourlyRevenue(query, span))
        .filter(({ orderCount }) => orderCount > 0)
        .map(({ hour, orderCount, netAmount }) => [hour, orderCount, netAmount]),
  },
  refunds: {
    name: '退款明细',
    columns: { 退款日期: 12, 退款时间: 21, 订单号: 22, 支付方式: 12, 退款金额: 12, 退款单号: 32 },
    async read(query, span) {
      const sql = `SELECT ${daySql('refund_time')} AS day, refund_time, order_no, pay_method,
                          refund_amount, refund_no
                   FROM payment_transactions p WHERE ${countedRefundsSql} ORDER BY refund_time, id`
      return cellsOf(await readInPieces<object>(query, span, sql))
    },
  },
} satisfies Record<string, SheetPlan>

/**
 * Taken from the plans themselves, so a new plan becomes a valid key without further typing.
 */
type SheetKey = keyof typeof plans

/** The refunds are no choice: every workbook has them. */
export type Section = Exclude<SheetKey, 'refunds'>

/**
 * This order is the order of the sheets, whatever the order in which they were chosen.
 */
const sections: Section[] = ['summary', 'orders', 'dishes', 'members', 'payments', 'hourly']

export const sectionChoices = sections.map((key) => ({ key, name: plans[key].name }))

export interface Sheet {
  name: string
  widths: number[]
  /** The titles, and at least one row more. */
  rows: CellValue[][]
}

export interface ExportRequest {
  span: Span
  sections: Section[]
  format: 'xlsx' | 'csv'
}

/**
 * The order is the precedence: the first chosen list that has rows becomes the CSV.
 */
const csvSections: Section[] = ['orders', 'dishes', 'members']

/**
 * Goes by the choice alone and reads no data.
 */
export function csvContent(chosen: Section[]): string {
  const key = csvSections.find((section) => chosen.includes(section))
  return key ? `只含${plans[key].name}` : '不含所选内容'
}

/** The sheets that have rows; for CSV only the first such list. */
export async function collectReportExportData(
  query: QueryRows,
  { span, sections: chosen, format }: ExportRequest,
  onProgress: OnProgress,
): Promise<Sheet[]> {
  const csv = format === 'csv'
  // Filtering the fixed list, not the choice, keeps the fixed order and drops duplicates.
  const keys: SheetKey[] = (csv ? csvSections : sections).filter((key) => chosen.includes(key))
  if (!csv) keys.push('refunds')

  const sheets: Sheet[] = []
  for (const [index, key] of keys.entries()) {
    const { name, columns, read }: SheetPlan = plans[key]
    // Maps the sheet's own share onto the whole: halfway through the second of four sheets gives
    // (1 + 0.5) ÷ 4 = 0.375.
    const rows = await read(query, span, (share) => onProgress((index + share) / keys.length))
    // Moves on to the sheet's end even if its plan reported nothing, and also before an empty
    // sheet is skipped.
    onProgress((index + 1) / keys.length)
    // For CSV this passes on to the next list, as the loop ends only after a sheet was added.
    if (rows.length === 0) continue
    sheets.push({ name, widths: Object.values(columns), rows: [Object.keys(columns), ...rows] })
    if (csv) break
  }
  return sheets
}

/**
 * Only the orders are really counted. Without them it is a flat 10 for each section, so three
 * sections give 30 without a query.
 */
export const estimateExportCount = async (query: QueryRows, span: Span, chosen: Section[]) =>
  chosen.includes('orders') ? queryOrderCount(query, span) : chosen.length * 10
