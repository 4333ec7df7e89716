import { createHash } from 'node:crypto'
import { cpus, hostname } from 'node:os'
import { messageOf } from '@/common/error'
import { readBoardSerial } from '@/shell/board'
import { appVersion } from '@/shell/build'

export const APP_ID = 'com.quorvel.mensaro'

const md5 = (text: string): string => createHash('md5').update(text).digest('hex')

/** Fails on a system that does not tell its processor. */
export const machineIdWith = (serial: string): string => md5(cpus()[0].model + serial)

/** The machine id of the uploads: formed anew each time, and never missing. */
export async function getMachineId(): Promise<string> {
  const serial = await readBoardSerial('/etc/machine-id', '/var/lib/dbus/machine-id').catch(
    (error: unknown) => {
      console.warn('获取主板序列号失败:', messageOf(error))
      return hostname()
    },
  )
  try {
    return machineIdWith(serial)
  } catch (error) {
    console.error('生成machine_id失败:', error)
    return md5(hostname())
  }
}

/** Who sends an upload, in the order in which the fields are sent. */
export const collectSystemInfo = async () => ({
  machine_id: await getMachineId(),
  app_id: APP_ID,
  app_version: appVersion,
  os_platform: process.platform as string,
})
