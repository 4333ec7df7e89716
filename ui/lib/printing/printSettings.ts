import type { GuardedStatement, QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'
import { marksFor } from '@/ui/lib/sql'

type Stored = Record<string, string | null | undefined>

/** Under their keys, in the order in which they are saved. A printer is its id, or empty. */
export const printSettingsOf = (stored: Stored) => ({
  default_receipt_printer: stored.default_receipt_printer ?? '',
  default_kitchen_printer: stored.default_kitchen_printer ?? '',
  default_label_printer: stored.default_label_printer ?? '',
  auto_print: stored.auto_print !== 'false',
  print_copies: Number.parseInt(stored.print_copies ?? '', 10) || 1,
  receipt_footer: stored.receipt_footer || '谢谢惠顾，欢迎再次光临！',
  print_logo: stored.print_logo === 'true',
  print_qrcode: stored.print_qrcode === 'true',
})

export const printImages = [
  { key: 'print_logo_image', switchKey: 'print_logo', name: 'LOGO', size: '200x80' },
  { key: 'print_qrcode_image', switchKey: 'print_qrcode', name: '二维码', size: '200x200' },
] as const

export type PrintImage = (typeof printImages)[number]

export async function readPrintSettings(query: QueryRows): Promise<Stored> {
  const keys = [...Object.keys(printSettingsOf({})), ...printImages.map(({ key }) => key)]
  const sql = `SELECT key, value FROM settings WHERE key IN (${marksFor(keys)})`
  const rows = await readRows<{ key: string; value: string | null }>(query, sql, keys)
  return Object.fromEntries(rows.map(({ key, value }) => [key, value]))
}

export function imageProblem({ type, size }: { type: string; size: number }): string | undefined {
  if (!type.startsWith('image/')) return '只能上传图片文件!'
  if (size >= 2 * 1024 * 1024) return '图片大小不能超过 2MB!'
}

export const storeImage = (
  { key, name }: PrintImage,
  dataURL: string,
  now: string,
): GuardedStatement => ({
  sql: `INSERT INTO settings (key, value, type, description, updated_at) VALUES (?, ?, 'image', ?, ?)
        ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = excluded.updated_at`,
  params: [key, dataURL, `打印${name}图片`, now],
})
