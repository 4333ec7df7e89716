/*
 * Builds, edits and checks the layouts of print templates, and prepares the statements that change
 * which template is the default. A layout is a plain object whose groups hold the settings;
 * `overDefaults` completes a stored one, `withValue` edits a copy, and `layoutText` turns it into
 * the JSON that `isPrintable` and `maySave` judge. The two statement builders run nothing
 * themselves: together they keep a kind from losing its default, provided that the caller runs
 * each list as one transaction.
 */
import type { Id } from '@/common/id'
import { isRecord, parseJson, readRecord } from '@/common/json'
import type { GuardedStatement } from '@/common/sql'
import { mustChangeRow, updateById } from '@/ui/lib/sql'
import type { TemplateData } from './documents'
import { templateSections, type TemplateKind } from './templateFields'

export interface StoredTemplate {
  id: Id
  name: string
  type: TemplateKind
  template_data: string | null
  is_default: number | null
  created_at: string
}

/**
 * The default comes first, then the newest; the id settles equal times.
 */
export const templatesSql =
  'SELECT * FROM print_templates ORDER BY is_default DESC, created_at DESC, id DESC'

export const unusableLayout = '模板配置格式错误，请检查JSON格式'

const groupsOf = (kind: TemplateKind) =>
  kind === 'label' ? ['content'] : ['header', 'body', 'footer']

/**
 * A path has one or two parts: `footer.thanksText` looks inside a group, `printCopies` at the top
 * of the layout.
 */
export function valueAt(layout: TemplateData, path: string): unknown {
  const [first, key] = path.split('.')
  return key ? readRecord(layout[first])[key] : layout[first]
}

/**
 * Copies the layout and the touched group, so the layout passed in stays as it was.
 */
export function withValue(layout: TemplateData, path: string, value: unknown): TemplateData {
  const [first, key] = path.split('.')
  return { ...layout, [first]: key ? { ...readRecord(layout[first]), [key]: value } : value }
}

/**
 * Fields without an initial value are left out altogether, not stored as empty.
 */
export const getTemplateDefaults = (kind: TemplateKind): TemplateData =>
  Object.values(templateSections[kind])
    .flat()
    .filter(({ initial }) => initial !== undefined)
    .reduce((layout, { path, initial }) => withValue(layout, path, initial), {})

export const layoutText = (layout: TemplateData) => JSON.stringify(layout, null, 2)

/** A stored layout with every field that it lacks; nothing of it is dropped. */
export function overDefaults(kind: TemplateKind, stored: TemplateData): TemplateData {
  const defaults = getTemplateDefaults(kind)
  // Stored values are spread last and win over the defaults.
  const merged = (group: string) => ({
    ...readRecord(defaults[group]),
    ...readRecord(stored[group]),
  })
  const groups = groupsOf(kind).map((group) => [group, merged(group)])
  // The merged groups must come last. Otherwise a stored `header` of `{ showPhone: true }` would
  // replace the whole default header, and `showStoreName` would be lost.
  return { ...defaults, ...stored, ...Object.fromEntries(groups) }
}

/** A typed layout as it is, but for whole groups that it lacks. */
export function withAllGroups(kind: TemplateKind, typed: unknown): TemplateData {
  const defaults = getTemplateDefaults(kind)
  if (!isRecord(typed)) return defaults
  // A group that is null or a list counts as lacking, since the printable check would refuse it.
  const missing = groupsOf(kind).filter((group) => !isRecord(typed[group]))
  return { ...typed, ...Object.fromEntries(missing.map((group) => [group, defaults[group]])) }
}

/** As the default, any other text would stop every ticket of its kind. */
export function isPrintable(kind: TemplateKind, text: string | null): boolean {
  const layout = parseJson(text ?? '')
  return isRecord(layout) && groupsOf(kind).every((group) => isRecord(layout[group]))
}

/** An old row that can't print may still be renamed. */
export const maySave = (kind: TemplateKind, text: string, opened: string) =>
  isPrintable(kind, text) || (text === opened && parseJson(text) !== undefined)

/**
 * The order matters: clearing the kind after setting the new default would clear that one too. If
 * the template no longer exists, the second statement fails and the first must be rolled back with
 * it.
 */
export const makeDefault = ({ id, type }: StoredTemplate): GuardedStatement[] => [
  { sql: 'UPDATE print_templates SET is_default = 0 WHERE type = ?', params: [type] },
  mustChangeRow(updateById('print_templates', id, { is_default: 1 })),
]

/**
 * `IS NOT 1` also matches rows where `is_default` is NULL; with `<> 1` those could never be
 * deleted.
 */
export const removeTemplate = (id: Id): GuardedStatement => ({
  sql: 'DELETE FROM print_templates WHERE id = ? AND is_default IS NOT 1',
  params: [id],
  errorMessage: '模板已被删除或已设为默认',
})
