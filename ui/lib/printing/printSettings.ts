/*
 * Lists the keys under which the print settings are saved, with a kind of field for each, and
 * handles the two uploaded pictures. storeImage builds the guarded statement for a picture without
 * checking it, so the file has to pass imageProblem first.
 */
import type { GuardedStatement } from '@/common/sql'
import { onIfTrue, onUnlessFalse, text, whole } from '@/ui/lib/settings/fields'
import { storeSetting } from '@/ui/lib/settings/storeSetting'

/** In the order in which they are saved. A printer is its id, or empty. */
export const printKeys = {
  default_receipt_printer: text(),
  default_kitchen_printer: text(),
  default_label_printer: text(),
  auto_print: onUnlessFalse,
  print_copies: whole(1),
  receipt_footer: text('谢谢惠顾，欢迎再次光临！'),
  print_logo: onIfTrue,
  print_qrcode: onIfTrue,
}

/** Stored as soon as they are chosen. */
export const printImageKeys = { print_logo_image: text(), print_qrcode_image: text() }

/**
 * `key` is one of printImageKeys, and `switchKey` is the switch in printKeys that belongs to the
 * same picture.
 */
export const printImages = [
  { key: 'print_logo_image', switchKey: 'print_logo', name: 'LOGO', size: '200x80' },
  { key: 'print_qrcode_image', switchKey: 'print_qrcode', name: '二维码', size: '200x200' },
] as const

export type PrintImage = (typeof printImages)[number]

/**
 * Undefined means that the file may be stored. The limit itself is refused: 2097152 bytes is too
 * large, 2097151 passes.
 */
export function imageProblem({ type, size }: { type: string; size: number }): string | undefined {
  if (!type.startsWith('image/')) return '只能上传图片文件!'
  if (size >= 2 * 1024 * 1024) return '图片大小不能超过 2MB!'
}

export const storeImage = (
  { key, name }: PrintImage,
  dataURL: string,
  now: string,
): GuardedStatement =>
  storeSetting(key, dataURL, { type: 'image', description: `打印${name}图片` }, now)
