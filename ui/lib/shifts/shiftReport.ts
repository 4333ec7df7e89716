/*
 * Renders the figures of a shift as a printable report in two forms, an HTML page and plain lines
 * under a title. Both start from reportSections, which turns the shift and its stats into groups
 * of label and value, so a row added there appears in both. The HTML form makes one table of each
 * group, while the line form flattens them. Sums such as the expected cash come from the shifts
 * module and are only formatted here.
 */
import { yuanText } from '@/common/money'
import { html } from '@/ui/lib/html'
import {
  expectedCash,
  listTakings,
  netRevenue,
  shiftReserve,
  type Shift,
  type ShiftStats,
} from './shifts'

/**
 * Both parts are finished text, with currency or unit already in the value, so the two forms only
 * have to place them.
 */
type Row = [label: string, value: string]

/** The shift's figures, section by section; the one of the expected cash stands out. */
const reportSections = (shift: Shift, stats: ShiftStats, printedAt: string): Row[][] => [
  [
    ['当班员工', shift.employee_name ?? ''],
    ['班次', shift.shift_type],
    ['开始', shift.created_at],
    ['打印时间', printedAt],
  ],
  [
    ['订单数(毛额)', `${stats.orderCount} 单`],
    ['营业毛额', yuanText(stats.grossAmount)],
    ['退款', `${yuanText(stats.refundAmount)}（${stats.refundCount} 笔）`],
    ['净营业额', yuanText(netRevenue(stats))],
  ],
  [
    ...listTakings(stats, {
      cash: '现金收款',
      wechat: '微信',
      alipay: '支付宝',
      card: '银行卡',
      balance: '余额',
      mixed: '组合支付',
    }),
    // Paid before the shift perhaps, but part of its turnover.
    ['押金抵扣', yuanText(stats.depositApplied)],
  ],
  [
    ['备用金', yuanText(shiftReserve(shift))],
    ['现金退款', `−${yuanText(stats.refundCash)}`],
    ['押金现金净额', yuanText(stats.depositCashNet)],
    ['充值现金', yuanText(stats.rechargeCash)],
  ],
  [[expectedLabel, yuanText(expectedCash(shift, stats))]],
  [
    ['押金收取/退款', `${yuanText(stats.depositCollected)} / ${yuanText(stats.depositRefunded)}`],
    ['免单', `${stats.freeOrderCount} 单`],
  ],
]

const title = '交班报表'
/**
 * Label and mark in one: `table` recognises the section to print in bold by it, so the expected
 * cash must stay the first row of its section.
 */
const expectedLabel = '应有现金'
/**
 * Printed at the foot of both forms: a refund counts in the shift in which it happens, not in that
 * of its sale.
 */
const caliber = '口径 v2：退款按发生时刻归班'

/**
 * Needs at least one row, since it looks at `rows[0]`.
 */
const table = (rows: Row[]) =>
  html`<table class="${rows[0][0] === expectedLabel && 'expected'}">
    ${rows.map(
      ([label, value]) =>
        html`<tr>
          <td>${label}</td>
          <td>${value}</td>
        </tr>`,
    )}
  </table>`

/** For printers that the operating system drives. */
export const buildShiftReportHtml = (shift: Shift, stats: ShiftStats, printedAt: string): string =>
  html`<!DOCTYPE html>
    <html>
      <head>
        <meta charset="UTF-8" />
        <title>${title}</title>
        <style>
          body {
            width: 72mm;
            max-width: calc(100% - 10mm);
            margin: 0 5mm;
            font:
              12px 'Microsoft YaHei',
              sans-serif;
          }
          h1 {
            font-size: 16px;
            text-align: center;
            margin: 4px 0;
          }
          table {
            width: 100%;
            border-collapse: collapse;
            border-bottom: 1px dashed #000;
          }
          td {
            padding: 2px 0;
          }
          td:last-child {
            text-align: right;
          }
          .expected td {
            font-weight: bold;
          }
          p {
            color: #888;
            text-align: center;
          }
        </style>
      </head>
      <body>
        <h1>${title}</h1>
        ${reportSections(shift, stats, printedAt).map(table)}
        <p>${caliber}</p>
      </body>
    </html>`.markup

/** For all others; they have no minus sign but the hyphen. */
export const buildShiftReportLines = (shift: Shift, stats: ShiftStats, printedAt: string) => ({
  title,
  lines: [
    ...reportSections(shift, stats, printedAt)
      .flat()
      .map(([label, value]) => `${label}：${value.replace('−', '-')}`),
    caliber,
  ],
})
