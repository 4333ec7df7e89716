/*
 * Loads the settings of the checkout by laying the stored rows over a full set of defaults, so
 * that each key has a text as its value. If the query fails, the defaults serve alone.
 */
import { dbQuery } from '@/ui/core/database'

const defaults = {
  enable_stock: 'true',
  auto_reduce_stock: 'false',
  stock_shortage_action: 'allow',
  enable_points: 'true',
  points_ratio: '',
  enable_auto_upgrade: 'false',
  member_upgrade_rules: '[]',
  wechat_qrcode: '',
  alipay_qrcode: '',
  auto_print_label: 'false',
}

export type CheckoutSettings = typeof defaults

export async function loadCheckoutSettings(): Promise<CheckoutSettings> {
  const keys = Object.keys(defaults)
  const reply = await dbQuery<{ key: string; value: string | null }>(
    `SELECT key, value FROM settings WHERE key IN (${keys.map(() => '?').join(', ')})`,
    keys,
  )
  if (!reply.success) {
    console.error('加载系统设置失败:', reply.error)
    return defaults
  }
  // A stored null would otherwise replace its default; an empty text does replace it.
  const stored = reply.data.filter(({ value }) => value !== null)
  return { ...defaults, ...Object.fromEntries(stored.map(({ key, value }) => [key, value])) }
}
