/*
 * Adds the settings of the customer screen one by one and logs for each key whether it was added
 * or skipped.
 */
import type { Connection } from '@/host/db/connection'
import { addSetting, logOf, reported, type SettingRow } from './helpers'

const log = logOf('012')

const idleContent = { type: 'text', text: '欢迎光临', imagePath: '', videoPath: '' }

/**
 * Each row holds key, value, type and description. The value is text whatever the type says, so
 * numbers and booleans are quoted and the idle content is serialized to JSON.
 */
const settings: SettingRow[] = [
  ['customer_screen_enabled', '0', 'boolean', '启用客户副屏'],
  ['customer_screen_display_index', '-1', 'number', '副屏显示器索引（-1为自动检测）'],
  ['customer_screen_idle_timeout', '30', 'number', '待机超时时间（秒）'],
  ['customer_screen_show_promotions', '1', 'boolean', '显示促销信息'],
  ['customer_screen_show_dish_images', '1', 'boolean', '显示菜品图片'],
  ['customer_screen_font_size', 'medium', 'string', '字体大小（small/medium/large）'],
  ['customer_screen_theme_color', '#ff6b00', 'string', '主题颜色'],
  ['customer_screen_background_color', '#000000', 'string', '背景颜色'],
  ['customer_screen_idle_content', JSON.stringify(idleContent), 'json', '待机内容配置'],
]

export function up(db: Connection): void {
  log('添加客户副屏配置...')
  reported(log, '✗ 迁移失败:', () => {
    for (const setting of settings) {
      const [key] = setting
      log(addSetting(db, setting) ? `✓ 已添加 ${key} 配置` : `- ${key} 配置已存在，跳过`)
    }
    log('✓ 迁移完成')
  })
}
