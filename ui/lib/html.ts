import { escapeHtml } from '@/common/html'

/** HTML text that is safe to join with other HTML. */
export interface Markup {
  readonly markup: string
}

type Part = Markup | string | number | false | null | undefined | Part[]

function write(part: Part): string {
  if (part == null || part === false) return ''
  if (Array.isArray(part)) return part.map(write).join('')
  return typeof part === 'object' ? part.markup : escapeHtml(part)
}

/** Joins a template; every value that is not markup itself is escaped. */
export const html = (texts: TemplateStringsArray, ...parts: Part[]): Markup => ({
  markup: texts.reduce((all, text, index) => all + write(parts[index - 1]) + text),
})
