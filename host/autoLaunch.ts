import { messageOf } from '@/common/error'
import { isOpenAtLogin, setOpenAtLogin } from '@/shell/autostart'
import { appDir, isPackaged } from '@/shell/build'
import { getDb } from './db'
import { readSetting } from './db/readSetting'

/** A run that is only tried out, or has its own data, must not start at the next log-in. */
const isDev = (): boolean => !isPackaged || Boolean(process.env.MENSARO_DATA_DIR)

/** The stored choice; a store that never chose starts at log-in. */
export function readChoice(): boolean {
  const stored = readSetting(getDb(), 'auto_launch')
  if (stored === undefined) {
    console.log('[AutoLaunch] 数据库中无配置，使用默认值: true')
    return true
  }
  const choice = stored === '1' || stored === 'true'
  console.log('[AutoLaunch] 从数据库读取配置:', choice)
  return choice
}

interface SwitchReply {
  success: boolean
  message: string
  devSkipped?: true
}

/** Sets the system's entry, and leaves the stored choice as it is. */
export async function setAutoLaunch(enable: boolean): Promise<SwitchReply> {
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

export async function getAutoLaunchStatus(): Promise<boolean> {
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

/** Writes the system's entry at every start, since the application may have moved meanwhile. */
export async function initAutoLaunch(): Promise<SwitchReply> {
  console.log('[AutoLaunch] 初始化自动启动设置...')
  try {
    const reply = await setAutoLaunch(readChoice())
    console.log('[AutoLaunch] 初始化完成:', reply.message)
    return reply
  } catch (error) {
    console.error('[AutoLaunch] 初始化失败:', error)
    return { success: false, message: `初始化失败：${messageOf(error)}` }
  }
}

export const getSystemInfo = () => ({
  platform: process.platform as string,
  isDev: isDev(),
  execPath: process.execPath,
  appPath: appDir,
  isPackaged,
})
