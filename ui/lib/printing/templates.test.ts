/*
 * Checks the print templates from their default values to the printed page and the database. The
 * layout tests build a layout with the template helpers and either judge its JSON text or hand it
 * to the ticket generators and compare the HTML. The last test runs the template statements
 * against a migrated database to see that the receipt kind still has a default after deletions and
 * a failed change.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { migratedDatabase, runStatements } from '@/testing/database'
import type { PrintTemplate } from './documents'
import { generateKitchenHtml } from './kitchenTicket'
import { generateLabelHtml } from './label'
import { generateReceiptHtml } from './receipt'
import { previewLines, previewOrder } from './samples'
import { templateSections, type TemplateField } from './templateFields'
import {
  getTemplateDefaults,
  isPrintable,
  layoutText,
  makeDefault,
  maySave,
  overDefaults,
  removeTemplate,
  templatesSql,
  valueAt,
  withAllGroups,
  withValue,
  type StoredTemplate,
} from './templates'

test.each(['receipt', 'kitchen', 'label'] as const)(
  'a new %s can print, and names no font',
  (kind) => {
    // The defaults go through `layoutText` because `isPrintable` judges JSON text, not an object.
    const defaults = getTemplateDefaults(kind)
    expect(isPrintable(kind, layoutText(defaults))).toBe(true)
    expect(Object.keys(defaults).filter((key) => /^font(Family|Bold)/.test(key))).toEqual([])
  },
)

test('an edit keeps what the editor does not know, and reaches the receipt', () => {
  // `footer` is text where a group belongs, and `old` is a key outside the groups. The edit must
  // still land in the footer, and `old` must survive.
  const stored = { header: { showWelcome: false, showPhone: true }, footer: 'broken', old: [1] }
  const layout = withValue(overDefaults('receipt', stored as never), 'footer.thanksText', '明天见')
  expect(layout).toMatchObject({
    header: { showStoreName: true, showWelcome: false, showPhone: true },
    old: [1],
  })
  const page = generateReceiptHtml(previewOrder(), previewLines, {
    type: 'receipt',
    template_data: layoutText(layout),
  })
  expect(page).toContain('明天见')
  expect(page).not.toContain('欢迎光临')
})

// Runs after a failed test too, so a frozen clock can't leak into the tests that follow.
afterEach(() => vi.useRealTimers())

/**
 * A member's discounted sale, so that controls for such lines have something to show or hide. The
 * rate is in tenths: 8 leaves 80 % of 42, which is 33.6, and takes off 8.4.
 */
const sale = () => ({
  ...previewOrder(),
  member_name: '王芳',
  discount_rate: 8,
  discount_amount: 8.4,
  final_amount: 33.6,
})
/**
 * A label is printed for a single dish line, the other two for the whole order.
 */
const prints = {
  receipt: (template: PrintTemplate) => generateReceiptHtml(sale(), previewLines, template),
  kitchen: (template: PrintTemplate) => generateKitchenHtml(sale(), previewLines, template),
  label: (template: PrintTemplate) => generateLabelHtml(sale(), previewLines[0], template),
}

/**
 * Gives a value that surely differs from the current one, since an unchanged value would make a
 * working control look unused. Among choices it takes the last that differs.
 */
function otherValue({ control }: TemplateField, value: unknown): unknown {
  if (control?.kind === 'switch') return !value
  if (control?.kind === 'number') return Number(value) + 1
  if (control?.kind === 'text') return '另一段文字'
  return control?.choices.findLast((choice) => choice.value !== value)?.value
}

test.each(['receipt', 'kitchen', 'label'] as const)(
  'the editor of a %s marks just those controls that change no printout',
  (type) => {
    // With the clock stopped, a printed time can't make two otherwise equal printouts differ.
    vi.useFakeTimers()
    // The copies are counted where the ticket is sent.
    const fields = Object.values(templateSections[type])
      .flat()
      .filter(({ control, path }) => control && path !== 'printCopies')
    // All switches are turned on first: a setting for a part that is hidden would change nothing
    // and be taken for unused.
    const layout = fields
      .filter(({ control }) => control?.kind === 'switch')
      .reduce((all, { path }) => withValue(all, path, true), getTemplateDefaults(type))
    // The layout is passed as an object here and as text in the receipt test above; the generators
    // take both.
    const print = (template_data: typeof layout) => prints[type]({ type, template_data })
    const isUnused = (field: TemplateField) =>
      print(withValue(layout, field.path, otherValue(field, valueAt(layout, field.path)))) ===
      print(layout)
    // Both lists keep the order of `fields`, so the comparison fails for a missing mark as well as
    // for a needless one.
    expect(fields.filter(({ idle }) => idle)).toEqual(fields.filter(isUnused))
  },
)

test.each([null, 5, [], { header: [] }, { header: {}, body: null }])(
  'the editor can show %j',
  (typed) => {
    expect(isPrintable('kitchen', layoutText(withAllGroups('kitchen', typed)))).toBe(true)
  },
)

// Columns: the text to save, the text as it was opened, the answer. An unprintable `{}` passes
// when unchanged, but `{` doesn't even then, as it is no JSON.
test.each([
  ['{"content":{}}', '{}', true],
  ['{}', '{}', true],
  ['{}', '{"content":{}}', false],
  ['{"content":[]}', '{}', false],
  ['null', '{}', false],
  ['{', '{', false],
])('a label %s that was opened as %s may be saved: %s', (text, opened, allowed) => {
  expect(maySave('label', text, opened)).toBe(allowed)
})

test('a kind never loses its default', () => {
  const db = migratedDatabase()
  const templates = () => db.prepare(templatesSql).all<StoredTemplate>()
  const defaults = () =>
    templates()
      .filter(({ is_default }) => is_default)
      .map(({ name }) => name)
      .sort()
  // Needs at least two receipt templates in the migrated database that aren't the default.
  const [chosen, gone] = templates().filter(
    ({ type, is_default }) => type === 'receipt' && !is_default,
  )
  expect(
    templates().filter(({ type, template_data }) => !isPrintable(type, template_data)),
  ).toEqual([])

  runStatements(db, [removeTemplate(gone.id), ...makeDefault(chosen)])
  // `gone` was deleted above, so its update finds no row. The expectation at the end also proves
  // that the first statement, which clears the old default, was undone.
  expect(() => runStatements(db, makeDefault(gone))).toThrow()
  // `chosen` is the default by now, so the condition in the DELETE spares it.
  runStatements(db, [removeTemplate(chosen.id)])
  expect(defaults()).toEqual([chosen.name, '厨房单', '标准横向标签'].sort())
})
