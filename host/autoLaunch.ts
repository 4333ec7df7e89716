import { messageOf } from '@/common/error'
import { isOpenAtLogin, setOpenAtLogin } from '@/shell/autostart'
import { appDir, isPackaged } from '@/shell/build'
import { getDb } from './db'

/** A run that is only tried out, or has its own data, must not start at the next log-in. */
const isDev = (): boolean => !isPackaged || Boolean(process.env.MENSARO_DATA_DIR)

/** The stored choice; a store that never chose starts at log-in. */
function readChoice(): boolean {
  const row = getDb()
    .prepare("SELECT value FROM settings WHERE key = 'auto_launch'")
    .get<{ value: string | null }>()
  return !row || row.value === '1' || row.value === 'true'
}

function saveChoice(enable: boolean): void {
  getDb()
    .prepare(
      `INSERT INTO settings (key, value, type, description)
        VALUES ('auto_launch', ?, 'boolean', '开机自动启动')
        ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
    )
    .run(enable ? '1' : '0')
}

interface SwitchReply {
  success: boolean
  message: string
  devSkipped?: true
}

async function applyChoice(enable: boolean): Promise<SwitchReply> {
  if (isDev()) return { success: true, devSkipped: true, message: '开发环境仅保存偏好，未写注册表' }
  try {
    await setOpenAtLogin(enable)
    return { success: true, message: enable ? '已启用开机自动启动' : '已禁用开机自动启动' }
  } catch (error) {
    console.error('[AutoLaunch] 设置失败:', error)
    return { success: false, message: `设置失败：${messageOf(error)}` }
  }
}

/** Writes the system's entry at every start, since the application may have moved meanwhile. */
export async function initAutoLaunch(): Promise<void> {
  try {
    const { message } = await applyChoice(readChoice())
    console.log('[AutoLaunch] 初始化完成:', message)
  } catch (error) {
    console.error('[AutoLaunch] 初始化失败:', error)
  }
}

export async function setAutoLaunch(enable: boolean): Promise<SwitchReply> {
  const reply = await applyChoice(enable)
  if (!reply.success) return reply
  try {
    saveChoice(enable)
    return reply
  } catch (error) {
    console.error('[AutoLaunch] 保存数据库失败:', error)
    return { success: false, message: `设置成功但保存配置失败：${messageOf(error)}` }
  }
}

const isOpen = () =>
  isOpenAtLogin().catch((error: unknown) => {
    console.error('[AutoLaunch] 获取状态失败:', error)
    return false
  })

/** The stored choice always wins: an entry that was changed elsewhere is put right. */
export async function getAutoLaunch() {
  try {
    const enabled = readChoice()
    if (!isDev() && (await isOpen()) !== enabled) {
      console.warn('[AutoLaunch] 系统设置与数据库不一致，同步中...')
      await applyChoice(enabled)
    }
    return { success: true as const, enabled }
  } catch (error) {
    console.error('[AutoLaunch] 获取自动启动状态失败:', error)
    return { success: false as const, enabled: false, message: `获取失败：${messageOf(error)}` }
  }
}

export const getAutoLaunchInfo = () => ({
  success: true as const,
  info: {
    platform: process.platform as string,
    isDev: isDev(),
    execPath: process.execPath,
    appPath: appDir,
    isPackaged,
  },
})
