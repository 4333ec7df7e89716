import { messageOf } from '@/common/error'
import { isOpenAtLogin, setOpenAtLogin } from '@/shell/autostart'
import { appDir, isPackaged } from '@/shell/build'
import { getDb } from './db'
import { readSetting } from './db/readSetting'

/** A run that is only tried out, or has its own data, must not start at the next log-in. */
const isDev = (): boolean => !isPackaged || Boolean(process.env.MENSARO_DATA_DIR)

/** The stored choice; a store that never chose starts at log-in. */
function readChoice(): boolean {
  const stored = readSetting('auto_launch')
  if (stored === undefined) {
    console.log('[AutoLaunch] 数据库中无配置，使用默认值: true')
    return true
  }
  const choice = stored === '1' || stored === 'true'
  console.log('[AutoLaunch] 从数据库读取配置:', choice)
  return choice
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
  if (isDev()) {
    console.log('[AutoLaunch] 开发环境，跳过注册表设置（偏好仍写库）')
    return { success: true, devSkipped: true, message: '开发环境仅保存偏好，未写注册表' }
  }
  try {
    await setOpenAtLogin(enable)
    console.log(`[AutoLaunch] 自动启动已${enable ? '启用' : '禁用'}`)
    return { success: true, message: enable ? '已启用开机自动启动' : '已禁用开机自动启动' }
  } catch (error) {
    console.error('[AutoLaunch] 设置失败:', error)
    return { success: false, message: `设置失败：${messageOf(error)}` }
  }
}

/** Writes the system's entry at every start, since the application may have moved meanwhile. */
export async function initAutoLaunch(): Promise<SwitchReply> {
  console.log('[AutoLaunch] 初始化自动启动设置...')
  try {
    const reply = await applyChoice(readChoice())
    console.log('[AutoLaunch] 初始化完成:', reply.message)
    return reply
  } catch (error) {
    console.error('[AutoLaunch] 初始化失败:', error)
    return { success: false, message: `初始化失败：${messageOf(error)}` }
  }
}

export async function setAutoLaunch(enable: boolean): Promise<SwitchReply> {
  console.log(`[IPC] 设置自动启动: ${enable}`)
  const reply = await applyChoice(enable)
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

async function isOpen(): Promise<boolean> {
  if (isDev()) {
    console.log('[AutoLaunch] 开发环境，返回默认状态')
    return false
  }
  try {
    const open = await isOpenAtLogin()
    console.log('[AutoLaunch] 当前状态:', open)
    console.log('[AutoLaunch] 完整设置:', { openAtLogin: open })
    return open
  } catch (error) {
    console.error('[AutoLaunch] 获取状态失败:', error)
    return false
  }
}

/** The stored choice always wins: an entry that was changed elsewhere is put right. */
export async function getAutoLaunch() {
  console.log('[IPC] 获取自动启动状态')
  try {
    const enabled = readChoice()
    if ((await isOpen()) !== enabled && !isDev()) {
      console.warn('[IPC] 系统设置与数据库不一致，同步中...')
      await applyChoice(enabled)
    }
    console.log('[IPC] 自动启动状态:', enabled)
    return { success: true as const, enabled }
  } catch (error) {
    console.error('[IPC] 获取自动启动状态失败:', error)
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
