/*
 * Adds the cashier_size setting with the value 'standard', one of the four sizes its description
 * lists, and logs whether it was added or skipped.
 */
import type { Connection } from '@/host/db/connection'
import { addSetting } from './helpers'

export function up(db: Connection): void {
  console.log('执行迁移：添加 cashier_size 设置...')
  const added = addSetting(
    db,
    [
      'cashier_size',
      'standard',
      'string',
      '收银台显示大小（compact=小屏幕, standard=标准, comfortable=舒适, large=大屏幕）',
    ],
    "datetime('now', 'localtime')",
  )
  console.log(
    added ? '✓ 已添加 cashier_size 设置（默认：standard）' : '⊙ cashier_size 设置已存在，跳过',
  )
}
