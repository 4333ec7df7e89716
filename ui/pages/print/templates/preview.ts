/*
 * Turns a stored template into nodes that show its printed document on screen. `previewOf`
 * generates the document from sample data, sanitizes it, rewrites its style for a box and returns
 * a style element and a content element. `showConfined` then puts such nodes into a shadow tree,
 * where their rules cannot reach the rest of the page.
 */
import DOMPurify from 'dompurify'
import { fitToPaper } from '@/ui/core/printing/fitToPaper'
import { generateKitchenHtml } from '@/ui/lib/printing/kitchenTicket'
import { generateLabelHtml } from '@/ui/lib/printing/label'
import { generateReceiptHtml } from '@/ui/lib/printing/receipt'
import { previewLines, previewOrder } from '@/ui/lib/printing/samples'
import type { StoredTemplate } from '@/ui/lib/printing/templates'

/**
 * The lists run over several lines, so they are split on any run of whitespace; splitting on
 * single spaces would leave line breaks in the names.
 */
const allowed = {
  ALLOWED_TAGS:
    `html head body style div span p br hr table tr td th thead tbody img b strong i em u
    h1 h2 h3 h4 h5 h6 ul ol li pre code center font`.split(/\s+/),
  ALLOWED_ATTR: `class style src alt width height align valign colspan rowspan border cellpadding
    cellspacing color size face`.split(/\s+/),
}

function documentOf({ type, template_data }: StoredTemplate, storeName: string): string {
  const template = { type, template_data: template_data ?? '' }
  if (type === 'receipt')
    return generateReceiptHtml(previewOrder(), previewLines, template, storeName)
  if (type === 'kitchen') return generateKitchenHtml(previewOrder(), previewLines, template)
  // Any type other than the two above is drawn as a label, which shows just the first sample line.
  return fitToPaper(generateLabelHtml(previewOrder(), previewLines[0], template))
}

/** The style of a printed page, for a box on the screen. Only a label keeps its size there. */
function boxStyle(css: string, keepsSize: boolean): string {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync(css)
  const rules = [...sheet.cssRules].filter((rule) => rule instanceof CSSStyleRule)
  // The content sits in a div, so a rule for `body` would match nothing unless renamed. Its width
  // and height go too, except for a label, so that the box decides the size.
  for (const rule of rules.filter(({ selectorText }) => selectorText === 'body')) {
    rule.selectorText = '.print-preview'
    if (keepsSize) continue
    for (const name of ['width', 'max-width', 'height']) rule.style.removeProperty(name)
  }
  return rules.map(({ cssText }) => cssText).join('\n')
}

/** The real document on a sample order; throws for a layout that would not print either. */
export function previewOf(template: StoredTemplate, storeName: string): Node[] {
  const page = DOMPurify.sanitize(documentOf(template, storeName), {
    ...allowed,
    WHOLE_DOCUMENT: true,
    RETURN_DOM: true,
  }) as HTMLElement
  const style = document.createElement('style')
  // The style is taken from the first style element of the sanitized page and built anew, because
  // only the children of the body are moved over.
  style.textContent = boxStyle(
    page.querySelector('style')?.textContent ?? '',
    template.type === 'label',
  )
  const content = document.createElement('div')
  content.className = 'print-preview'
  content.append(...page.querySelector('body')!.childNodes)
  return [style, content]
}

/** In a shadow tree, the document's rules for `*` and `div` reach nothing else. */
export function showConfined(box: HTMLElement, nodes: Node[]): void {
  // A second `attachShadow` on the same element throws, so an existing tree is reused. It must be
  // open, or `shadowRoot` would be null next time.
  const tree = box.shadowRoot ?? box.attachShadow({ mode: 'open' })
  tree.replaceChildren(...nodes)
}
