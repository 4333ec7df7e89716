import { messageOf } from '@/common/error'
import { getAutoLaunchStatus, getSystemInfo, readChoice, setAutoLaunch } from '@/host/autoLaunch'
import { getDb } from '@/host/db'

function saveChoice(enable: boolean): void {
  getDb()
    .prepare(
      `INSERT INTO settings (key, value, type, description)
        VALUES ('auto_launch', ?, 'boolean', '开机自动启动')
        ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
    )
    .run(enable ? '1' : '0')
}

async function set(enable: boolean) {
  console.log(`[IPC] 设置自动启动: ${enable}`)
  const reply = await setAutoLaunch(enable)
  if (!reply.success) {
    console.error('[IPC] 设置自动启动失败:', reply.message)
    return reply
  }
  try {
    saveChoice(enable)
    console.log('[IPC] 自动启动配置已保存到数据库')
    return reply
  } catch (error) {
    console.error('[IPC] 保存数据库失败:', error)
    return { success: false, message: `设置成功但保存配置失败：${messageOf(error)}` }
  }
}

/** The stored choice always wins: an entry that was changed elsewhere is put right. */
async function get() {
  console.log('[IPC] 获取自动启动状态')
  try {
    const enabled = readChoice()
    if ((await getAutoLaunchStatus()) !== enabled && !getSystemInfo().isDev) {
      console.warn('[IPC] 系统设置与数据库不一致，同步中...')
      await setAutoLaunch(enabled)
    }
    console.log('[IPC] 自动启动状态:', enabled)
    return { success: true as const, enabled }
  } catch (error) {
    console.error('[IPC] 获取自动启动状态失败:', error)
    return { success: false as const, enabled: false, message: `获取失败：${messageOf(error)}` }
  }
}

export const autoLaunchHandlers = {
  'auto-launch:set': set,
  'auto-launch:get': get,
  'auto-launch:info': () => ({ success: true as const, info: getSystemInfo() }),
}
