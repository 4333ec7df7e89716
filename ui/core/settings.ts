import { defineStore } from 'pinia'
import { ref } from 'vue'
import { localNow } from '@/common/time'
import type { Reply } from '@/host/bridge/reply'
import { storeSetting } from '@/ui/lib/settings/storeSetting'
import { dbQuery, dbRun } from './database'
import { createLogger } from './log'

const log = createLogger('SettingsStore')

type Value = string | number | boolean

/** The settings as last loaded, always as text; each reader has its own default. */
export const useSettingsStore = defineStore('settings', () => {
  const settings = ref<Record<string, string>>({})
  const isLoaded = ref(false)

  async function loadSettings(): Promise<void> {
    const reply = await dbQuery<{ key: string; value: string }>('SELECT key, value FROM settings')
    if (!reply.success) return
    settings.value = Object.fromEntries(reply.data.map(({ key, value }) => [key, value]))
    isLoaded.value = true
    log.info('设置已加载:', reply.data.length, '项')
  }

  async function updateSetting(key: string, value: Value, description?: string): Promise<Reply> {
    const text = String(value)
    const row = description ? { type: 'string', description } : {}
    const { sql, params } = storeSetting(key, text, row, localNow())
    const reply = await dbRun(sql, params)
    if (!reply.success) {
      log.error(`更新设置失败: ${key}`, reply.error)
      return { success: false, error: reply.error }
    }
    settings.value[key] = text
    log.debug(`设置已更新: ${key} = ${text.slice(0, 200)}`)
    return { success: true }
  }

  /** Writes each pair on its own: those that succeed stay written when another fails. */
  async function updateSettings(
    values: Record<string, Value>,
    description?: string,
  ): Promise<Reply> {
    const pairs = Object.entries(values)
    const replies = await Promise.all(
      pairs.map(([key, value]) => updateSetting(key, value, description)),
    )
    log.debug(`批量更新完成: ${pairs.length} 项`)
    return replies.find((reply) => !reply.success) ?? { success: true }
  }

  return { settings, isLoaded, loadSettings, updateSetting, updateSettings }
})
