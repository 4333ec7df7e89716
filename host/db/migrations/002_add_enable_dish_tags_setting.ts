/*
 * Adds the enable_dish_tags setting with the text 'false' as its value and logs whether the row
 * was added or skipped.
 */
import type { Connection } from '@/host/db/connection'
import { addSetting } from './helpers'

export function up(db: Connection): void {
  console.log('执行迁移：添加 enable_dish_tags 设置...')
  const added = addSetting(
    db,
    ['enable_dish_tags', 'false', 'boolean', '是否在收银台显示菜品标签（招牌菜、新品、特价等）'],
    "datetime('now', 'localtime')",
  )
  console.log(
    added ? '✓ 已添加 enable_dish_tags 设置（默认：关闭）' : '⊙ enable_dish_tags 设置已存在，跳过',
  )
}
