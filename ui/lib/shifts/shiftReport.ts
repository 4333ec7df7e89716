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

const table = (rows: [string, string][]) =>
  html`<table>
    ${rows.map(
      ([label, value]) =>
        html`<tr>
          <td>${label}</td>
          <td>${value}</td>
        </tr>`,
    )}
  </table>`

/** The shift's figures as a page for the receipt printer. */
export const buildShiftReportHtml = (shift: Shift, stats: ShiftStats, printedAt: string): string =>
  html`<!DOCTYPE html>
    <html>
      <head>
        <meta charset="UTF-8" />
        <title>交班报表</title>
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
        <h1>交班报表</h1>
        ${table([
          ['当班员工', shift.employee_name ?? ''],
          ['班次', shift.shift_type],
          ['开始', shift.created_at],
          ['打印时间', printedAt],
        ])}
        ${table([
          ['订单数(毛额)', `${stats.orderCount} 单`],
          ['营业毛额', yuanText(stats.grossAmount)],
          ['退款', `${yuanText(stats.refundAmount)}（${stats.refundCount} 笔）`],
          ['净营业额', yuanText(netRevenue(stats))],
        ])}
        ${table(
          listTakings(stats, {
            cash: '现金收款',
            wechat: '微信',
            alipay: '支付宝',
            card: '银行卡',
            balance: '余额',
            mixed: '组合支付',
          }),
        )}
        ${table([
          ['备用金', yuanText(shiftReserve(shift))],
          ['现金退款', `−${yuanText(stats.refundCash)}`],
          ['押金现金净额', yuanText(stats.depositCashNet)],
          ['充值现金', yuanText(stats.rechargeCash)],
        ])}
        <div class="expected">${table([['应有现金', yuanText(expectedCash(shift, stats))]])}</div>
        ${table([
          [
            '押金收取/退款',
            `${yuanText(stats.depositCollected)} / ${yuanText(stats.depositRefunded)}`,
          ],
          ['免单', `${stats.freeOrderCount} 单`],
        ])}
        <p>口径 v2：退款按发生时刻归班</p>
      </body>
    </html>`.markup
