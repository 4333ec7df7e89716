/*
 * Checks the printed documents by what a reader of the paper would see. Most tests build a
 * receipt, ticket or label from the shared order and noodles, strip it to plain text with textOf
 * and look for phrases in it. One test goes further and renders a PDF, because page breaks do not
 * show in the markup. The fixtures are shared, so tests spread them into new objects instead of
 * changing them.
 */
import { execFileSync } from 'node:child_process'
import { expect, test } from 'vitest'
import { hasTestPrinter } from '@/scripts/testPrinter'
import { renderPdf } from '@/shell/printBrowser'
import {
  formatSpecText,
  getBuiltInTemplateData,
  type PrintTemplate,
  type TemplateData,
} from './documents'
import { generateKitchenHtml } from './kitchenTicket'
import { generateLabelHtml } from './label'
import { generateReceiptHtml } from './receipt'

/** What the paper says, without markup and styles. */
const textOf = (html: string) =>
  html
    .replace(/<style>[^]*<\/style>|<[^>]+>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

const template = (type: PrintTemplate['type'], template_data: TemplateData): PrintTemplate => ({
  type,
  template_data,
})
const receipt = getBuiltInTemplateData('receipt')
const kitchen = template('kitchen', getBuiltInTemplateData('kitchen'))

const order = {
  order_no: 'N1',
  customer_no: 'A0001',
  order_time: '2026-03-01 12:30:05',
  final_amount: 56,
  discount_rate: 10,
  pay_method: 'wechat',
}
const noodles = { id: 1, dish_name: '牛肉面', quantity: 2, subtotal: 56, kitchen_printed: 1 }

test('a receipt lists what leads to its total, and nothing that does not', () => {
  const plain = textOf(generateReceiptHtml(order, [noodles], template('receipt', receipt)))
  expect(plain).toContain('牛肉面 x2 ¥56.00')
  expect(plain).toContain('实付： ¥56.00 支付： 微信支付')
  expect(plain).not.toMatch(/原价|折扣/)

  // The sums have to agree: 7.5折 takes a quarter off 56, which is 14, and 56 - 5 - 14 + 2 = 39,
  // the final amount.
  const bill = {
    ...order,
    discount_rate: 7.5,
    discount_amount: 14,
    promotions: [{ name: '五元券', amount: 5 }],
    fees: [{ fee_name: '茶位费', amount: 2 }],
    final_amount: 39,
  }
  // Lays the given switches over the built-in footer, so each case states only what it changes.
  const totals = (footer: object) => {
    const data = { ...receipt, footer: { ...receipt.footer, ...footer } }
    return textOf(generateReceiptHtml(bill, [noodles], template('receipt', data)))
  }
  expect(totals({ showDiscount: true })).toContain(
    '原价： ¥56.00 五元券： -¥5.00 整单7.5折： -¥14.00 茶位费： +¥2.00 实付： ¥39.00',
  )
  // Without showDiscount the amount stays on the paper, as 优惠, and only the rate is left out;
  // otherwise the lines would not add up to the total.
  expect(totals({ showDiscount: false })).toContain('五元券： -¥5.00 优惠： -¥14.00 茶位费')
  expect(totals({ showTotal: false })).not.toMatch(/原价|实付/)
})

test("a receipt names a member's discount only when it was given", () => {
  const data = { ...receipt, body: { showMember: true } }
  // At 9折 the 56 lose 5.6 and leave 50.4. With 36 paid, that discount does not explain the amount,
  // so the rate must not be named.
  const paid = (final_amount: number) => {
    const sale = { ...order, member_name: '王芳', discount_rate: 9, discount_amount: 5.6 }
    return textOf(
      generateReceiptHtml({ ...sale, final_amount }, [noodles], template('receipt', data)),
    )
  }
  expect(paid(50.4)).toContain('会员： 王芳 (9折)')
  expect(paid(36)).not.toContain('9折')
})

test('names and template texts from outside stay text', () => {
  const attack = `<img src=x onerror="alert(1)">`
  // As a font, this would end the declaration, the rule and the style element if its punctuation
  // got through; as a size or width it is no number.
  const family = 'x;}</style><script>'
  const html = generateReceiptHtml(
    { ...order, customer_no: attack, fees: [{ fee_name: attack, amount: 1 }] },
    [{ ...noodles, dish_name: attack, combo_name: attack }],
    template('receipt', { ...receipt, fontFamily: family, fontSize: family, width: family }),
    attack,
    attack,
  )
  expect(html).not.toMatch(/<img|<script/)
  // The one closing tag is the page's own. A second would mean that some text had ended the style
  // sheet early.
  expect(html.match(/<\/style>/g)).toHaveLength(1)
})

test('a kitchen ticket carries what is still to be cooked', () => {
  // Only the last line is still to be cooked: the noodles are already printed, and status 2 marks
  // a returned dish.
  const lines = [
    noodles,
    { ...noodles, dish_name: '退菜', status: 2, kitchen_printed: 0 },
    { ...noodles, dish_name: '鲈鱼', spec_name: '清蒸', remark: '少盐', kitchen_printed: 0 },
  ]
  const ticket = textOf(generateKitchenHtml(order, lines, kitchen, '取餐号', true))
  expect(ticket).toContain('鲈鱼 x2 清蒸 备注：少盐')
  expect(ticket).not.toMatch(/牛肉面|退菜/)
  expect(textOf(generateKitchenHtml(order, [noodles], kitchen, '取餐号', true))).toContain(
    '暂无新菜品',
  )
})

// Needs a working renderPdf and the Ghostscript command gs, which turns the PDF back into text
// page by page.
test.runIf(hasTestPrinter())(
  'a long ticket breaks between its dishes, and each page says whose it is',
  async () => {
    // The full stop after each number keeps D5. from matching inside D59., and the specification
    // marks where a dish ends.
    const lines = Array.from({ length: 60 }, (_, index) => ({
      ...noodles,
      ...{ kitchen_printed: 0, dish_name: `D${index}.`, spec_name: `S${index}.` },
    }))
    for (const document of [
      generateKitchenHtml(order, lines, kitchen),
      generateReceiptHtml(order, lines, template('receipt', receipt)),
    ]) {
      // The last '-' reads the PDF from standard input, -sOutputFile=- writes the text to standard
      // output, and -q keeps messages out of it.
      const reader = ['-q', '-dBATCH', '-dNOPAUSE', '-sDEVICE=txtwrite', '-sOutputFile=-', '-']
      const paper = execFileSync('gs', reader, { input: await renderPdf(document) }).toString()
      // The customer number stands in the repeated table head, so more than two finds show that
      // later pages carry it as well.
      expect(paper.match(/A0001/g)!.length).toBeGreaterThan(2)
      expect(paper).toContain('D59.')
      // A page head between a dish's name and its S would mean that the dish was split across two
      // pages.
      expect(paper).not.toMatch(/D\d+\.[^S]*A0001/)
    }
  },
)

test('a vertical label is the same paper, turned', () => {
  const data = { content: { showDishName: true }, labelWidth: 40, labelHeight: 60 }
  const size = (orientation: string) =>
    /size: (.*);/.exec(
      generateLabelHtml(order, noodles, template('label', { ...data, orientation })),
    )![1]
  expect([size('horizontal'), size('vertical')]).toEqual(['40mm 60mm', '60mm 40mm'])
})

// In turn: spec_name wins over the selections; item_name, name and plain strings are all read
// while an empty object drops out; a record of id lists has no readable text; and empty values are
// skipped.
test.each([
  [{ spec_name: '大份', spec_selections: '["小份"]' }, '大份'],
  [{ spec_selections: '[{"item_name":"大份"},{"name":"微辣"},"加蛋",{}]' }, '大份/微辣/加蛋'],
  [{ spec_selections: '{"7":[9007199254740995]}' }, ''],
  [{ spec_selections: { size: '大份', none: '' } }, '大份'],
])('the specification %j reads %s', (line, text) => {
  expect(formatSpecText({ quantity: 1, ...line })).toBe(text)
})
