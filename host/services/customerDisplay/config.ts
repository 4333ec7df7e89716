import {
  defaultDisplayConfig as defaults,
  type DisplayConfig,
  type IdleContent,
} from '@/common/displayConfig'
import { isRecord, parseJson } from '@/common/json'
import { query, run } from '@/host/db'

const PREFIX = 'customer_screen_'
const welcome: IdleContent = { type: 'text', text: '欢迎光临' }

function integer(value: unknown, otherwise: number): number {
  const number = Number.parseInt(String(value), 10)
  return Number.isNaN(number) ? otherwise : number
}

function idleContentOf(stored = ''): IdleContent {
  const value = parseJson(stored)
  return isRecord(value) ? (value as unknown as IdleContent) : welcome
}

/** Empty when it can't be read. */
export function loadConfigFromDatabase(): Partial<DisplayConfig> {
  try {
    const rows = query<{ key: string; value: string | null }>(
      'SELECT key, value FROM settings WHERE key GLOB ?',
      [`${PREFIX}*`],
    )
    const stored = Object.fromEntries(
      rows.map(({ key, value }) => [key.slice(PREFIX.length), value ?? '']),
    )
    return {
      enabled: ['1', 'true'].includes(stored.enabled),
      displayIndex: integer(stored.display_index, defaults.displayIndex),
      idleTimeout: integer(stored.idle_timeout, defaults.idleTimeout),
      showPromotions: !['0', 'false'].includes(stored.show_promotions),
      showDishImages: !['0', 'false'].includes(stored.show_dish_images),
      fontSize: stored.font_size || defaults.fontSize,
      themeColor: stored.theme_color || defaults.themeColor,
      backgroundColor: stored.background_color || defaults.backgroundColor,
      idleContent: idleContentOf(stored.idle_content),
    }
  } catch (error) {
    console.error('[CustomerScreen] 加载配置失败:', error)
    return {}
  }
}

export function saveConfigToDatabase(config: Partial<DisplayConfig>): boolean {
  try {
    const values = {
      enabled: config.enabled ? 1 : 0,
      display_index: integer(config.displayIndex, defaults.displayIndex),
      idle_timeout: integer(config.idleTimeout, defaults.idleTimeout),
      show_promotions: config.showPromotions ? 1 : 0,
      show_dish_images: config.showDishImages ? 1 : 0,
      font_size: config.fontSize || defaults.fontSize,
      theme_color: config.themeColor || defaults.themeColor,
      background_color: config.backgroundColor || defaults.backgroundColor,
      idle_content: JSON.stringify(config.idleContent || welcome),
    }
    for (const [name, value] of Object.entries(values))
      run(
        `INSERT INTO settings (key, value, type, description) VALUES (?, ?, 'string', '客户副屏配置')
         ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
        [PREFIX + name, String(value)],
      )
    return true
  } catch (error) {
    console.error('[CustomerScreen] 保存配置失败:', error)
    return false
  }
}

export function saveAsSwitchedOff(): void {
  run("UPDATE settings SET value = '0' WHERE key = ?", [`${PREFIX}enabled`])
}
