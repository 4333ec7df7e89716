import { expect, test } from 'vitest'
import { migratedDatabase, runStatements } from '@/testing/database'
import { generateReceiptHtml } from './receipt'
import { previewLines, previewOrder } from './samples'
import {
  getTemplateDefaults,
  isPrintable,
  layoutText,
  makeDefault,
  maySave,
  overDefaults,
  removeTemplate,
  templatesSql,
  withAllGroups,
  withValue,
  type StoredTemplate,
} from './templates'

test.each(['receipt', 'kitchen', 'label'] as const)(
  'a new %s can print, and names no font',
  (kind) => {
    const defaults = getTemplateDefaults(kind)
    expect(isPrintable(kind, layoutText(defaults))).toBe(true)
    expect(Object.keys(defaults).filter((key) => /^font(Family|Bold)/.test(key))).toEqual([])
  },
)

test('an edit keeps what the editor does not know, and reaches the receipt', () => {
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

test.each([null, 5, [], { header: [] }, { header: {}, body: null }])(
  'the editor can show %j',
  (typed) => {
    expect(isPrintable('kitchen', layoutText(withAllGroups('kitchen', typed)))).toBe(true)
  },
)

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
  const [chosen, gone] = templates().filter(
    ({ type, is_default }) => type === 'receipt' && !is_default,
  )
  expect(
    templates().filter(({ type, template_data }) => !isPrintable(type, template_data)),
  ).toEqual([])

  runStatements(db, [removeTemplate(gone.id), ...makeDefault(chosen)])
  expect(() => runStatements(db, makeDefault(gone))).toThrow()
  runStatements(db, [removeTemplate(chosen.id)])
  expect(defaults()).toEqual([chosen.name, '厨房单', '标准横向标签'].sort())
})
