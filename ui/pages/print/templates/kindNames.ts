/*
 * Gives the Chinese wording for every kind of template; the `Record` type makes a missing kind a
 * compile error.
 */
import type { TemplateKind } from '@/ui/lib/printing/templateFields'

export const kindNames: Record<TemplateKind, { tab: string; tag: string; preview: string }> = {
  receipt: { tab: '收银小票模板', tag: '收银小票', preview: '收银小票预览' },
  kitchen: { tab: '厨房小票模板', tag: '厨房小票', preview: '厨房单预览' },
  label: { tab: '标签模板', tag: '标签模板', preview: '标签预览' },
}
