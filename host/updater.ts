import { messageOf } from '@/common/error'
import { readBoardSerial } from '@/shell/board'
import { appVersion } from '@/shell/build'
import { postToService, readReply } from './services/diagnostics/serviceRequest'
import { createLogger } from './utils/log'
import { APP_ID, machineIdWith } from './utils/systemInfo'

const log = createLogger('Updater')

const platform =
  { darwin: 'macos', win32: 'windows' }[process.platform as string] ?? process.platform

let machineId: string | undefined

/**
 * The machine id of the update check, formed once per run. On Linux, and wherever the serial cannot
 * be read, the service knows it as another one than that of the uploads.
 */
async function getMachineId(): Promise<string> {
  if (machineId) return machineId
  const serial = await readBoardSerial('/sys/class/dmi/id/board_serial').catch((error: unknown) => {
    log.error('获取主板序列号失败:', messageOf(error))
    return ''
  })
  return (machineId = machineIdWith(serial))
}

/** Reports what the service answers; nothing is downloaded. */
export async function checkForUpdates() {
  try {
    const request = {
      app_id: APP_ID,
      current_version: appVersion,
      platform,
      machine_id: await getMachineId(),
    }
    const reply = await postToService(
      '/client/update/check',
      {
        timeout: 10_000,
        headers: { 'Content-Type': 'application/json' },
        body: JSON.stringify(request),
      },
      async (response) => {
        if (response.ok) return readReply(response)
        log.error('检查更新失败:', response.status, response.statusText)
        return { message: `HTTP ${response.status}: ${response.statusText}` }
      },
    )
    if (reply.code === 200) return { success: true as const, data: reply.data }
    return { success: false as const, error: reply.message || '检查更新失败' }
  } catch (error) {
    log.error('检查更新异常:', error)
    return { success: false as const, error: messageOf(error) }
  }
}

export const getAppVersion = async () => ({
  version: appVersion,
  appId: APP_ID,
  productName: 'Mensaro',
  platform,
  machineId: await getMachineId(),
  website: process.env.MENSARO_WEBSITE_URL?.trim() ?? '',
})
