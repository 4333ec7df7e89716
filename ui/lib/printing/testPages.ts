/*
 * Produces the pages that show whether a printer works: general test pages, single text, picture
 * and code tests, and a sample receipt. The HTML pages share the shell in `testPage`, which
 * returns a finished document as a string, while the cloud test is plain text. Callers supply
 * codes as pictures that are ready to be shown; nothing is drawn or sent to a printer here.
 */
import { formatAmount } from '@/common/money'
import { paperOf } from '@/common/papers'
import { formatSlashDateTime } from '@/common/time'
import { html, type Markup } from '@/ui/lib/html'
import { row, ruler } from './documents'

/**
 * Read anew for each page, so the printed time tells one test from the next.
 */
const now = () => formatSlashDateTime(new Date())

/**
 * `bodyStyle` is set inline and so wins over the stylesheet: a page that names its own font
 * replaces the one given here. As `box-sizing` is `border-box`, padding counts within the width a
 * page asks for, and `max-width` keeps the body from outgrowing narrow paper.
 */
const testPage = (bodyStyle: string, content: Markup): string =>
  html`<!doctype html>
    <html>
      <head>
        <meta charset="utf-8" />
        <style>
          body {
            box-sizing: border-box;
            max-width: 100%;
            font-family: 'Microsoft YaHei', Arial, sans-serif;
          }
          img {
            max-width: 100%;
          }
          hr {
            margin: 15px 0;
            border: 0;
            border-top: 1px dashed #000;
          }
          .ruler {
            overflow: hidden;
            white-space: nowrap;
          }
          .row {
            display: flex;
            align-items: baseline;
            justify-content: space-between;
            margin: 8px 0;
          }
          .row > :first-child {
            flex: none;
          }
          .row > :last-child {
            overflow-wrap: anywhere;
          }
        </style>
      </head>
      <body style="${bodyStyle}">
        ${content}
      </body>
    </html>`.markup

/**
 * Of the 300px, 20px on either side are padding, which leaves 260px for the text. The `font`
 * shorthand replaces the family of the shell with a monospaced one.
 */
export const printerTestPage = (storeName: string, printerName: string) =>
  testPage(
    'width:300px;margin:0;padding:20px;font:12px "Courier New",monospace;text-align:center',
    html`<h2>${storeName}</h2>
      <p>打印机测试</p>
      ${[ruler, row('打印机名称：', printerName), row('打印模式：', 'HTML'), row('测试时间：', now()), ruler]}
      <p>测试成功！</p>`,
  )

/**
 * Lines are joined by line breaks alone, without markup. The rules are 32 characters long and
 * would wrap on a printer with shorter lines.
 */
export const cloudTestText = (storeName: string, printerName: string) =>
  [
    `【${storeName}】打印机测试`,
    '='.repeat(32),
    `打印机名称：${printerName}`,
    '打印模式：云打印',
    `测试时间：${now()}`,
    '='.repeat(32),
    '测试成功！',
  ].join('\n')

const codeBlock = (picture: string) =>
  html`<div style="margin:20px 0"><img src="${picture}" /></div>`

/** `codes` are pictures. */
export function simpleTestPage(printerName: string, pageSize: string, codes: string[] = []) {
  const { width, height } = paperOf(pageSize)
  // A custom size arrives as JSON text, which begins with a brace, so its measures are printed
  // instead; a named size such as `80mm` is shown as it is.
  const size = pageSize.startsWith('{') ? `${width} × ${height} mm` : pageSize
  // Thickens the line alone; its colour and dashes still come from the shell.
  const divider = html`<hr style="border-top-width:2px" />`
  // The body is as wide as the paper in millimetres, so a wrong paper setting shows on the
  // printout.
  return testPage(
    `width:${width}mm;margin:0;padding:20px;font-size:14px;text-align:center`,
    html`<h1 style="margin:20px 0;font-size:24px">打印测试页</h1>
      ${divider}
      <p>打印机: ${printerName}</p>
      <p>纸张尺寸: ${size}</p>
      <p>测试时间: ${now()}</p>
      ${divider}
      <p style="color:green;font-weight:bold">✓ 打印测试成功</p>
      ${divider} ${codes.map(codeBlock)}
      <p>如果您能看到此页面，说明打印机连接正常。</p>`,
  )
}

const centredPage = (content: Markup) => testPage('margin:20px;text-align:center', content)

interface TextTest {
  content: string
  fontSize: number
  fontWeight: string
  textAlign: string
  lineHeight: number
}

/**
 * `pre-wrap` keeps the spaces and line breaks of the content. For the same reason the div stays on
 * one line of source: a break around the content would be printed as well.
 */
export function textTestPage({ content, fontSize, fontWeight, textAlign, lineHeight }: TextTest) {
  // `lineHeight` has no unit and multiplies the font size: 1.5 at 20px gives lines of 30px.
  const style = `font-size:${fontSize}px;font-weight:${fontWeight};text-align:${textAlign};line-height:${lineHeight}`
  // prettier-ignore
  return testPage('margin:20px', html`<div style="white-space:pre-wrap;${style}">${content}</div>`)
}

/** Without a height the picture keeps its own. */
export function imageTestPage(picture: string, width: number, height?: number) {
  // A height of 0 counts as none. With both measures given, `contain` fits the picture into the
  // box without distorting it.
  const style = `width:${width}px;height:${height ? `${height}px` : 'auto'};object-fit:contain`
  return centredPage(html`<img src="${picture}" alt="test image" style="${style}" />`)
}

/**
 * Just the width is set, so the height follows the picture. `break-all` lets a long caption
 * without spaces wrap instead of running off the paper.
 */
export const qrCodeTestPage = (picture: string, size: number, caption: string) =>
  centredPage(
    html`<div style="padding:20px">
      <img src="${picture}" alt="QR Code" width="${size}" />
      <div style="margin-top:10px;font-size:12px;color:#666;word-break:break-all">${caption}</div>
    </div>`,
  )

/**
 * The smaller limit holds: with `widest` 300 and 200px of room, the picture gets at most 200px. A
 * narrower one isn't stretched, as this is a maximum and not a width.
 */
export const barcodeTestPage = (picture: string, widest: number) =>
  centredPage(
    html`<div style="padding:20px">
      <img src="${picture}" alt="Barcode" style="max-width:min(100%,${widest}px)" />
    </div>`,
  )

/**
 * The codes stand below the amount in the order of the list; an empty list leaves that part out.
 */
export const combinedTestPage = (
  sale: { storeName: string; orderNo: string; amount: number },
  codes: string[],
) =>
  centredPage(
    html`<h1 style="margin:0 0 10px;font-size:24px">${sale.storeName}</h1>
      <hr />
      <div style="font-size:14px">${row('订单号：', sale.orderNo)}${row('打印时间：', now())}</div>
      <hr />
      <div style="margin:20px 0;font-size:32px;font-weight:bold">
        ¥ ${formatAmount(sale.amount)}
      </div>
      <hr />
      ${codes.map(codeBlock)}
      <div style="margin-top:20px;font-size:12px;color:#666">感谢您的惠顾，欢迎再次光临！</div>`,
  )
