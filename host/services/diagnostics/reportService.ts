import { createReadStream, statSync } from 'node:fs'
import { basename } from 'node:path'
import { messageOf } from '@/common/error'
import { MEGABYTE, megabytes } from '@/common/fileSize'
import { collectSystemInfo } from '@/host/utils/systemInfo'
import { postToService } from './serviceRequest'

interface NetworkStatus {
  online: boolean
  public_ip: string
  server_time: number
}

export async function checkNetwork() {
  try {
    const headers = { 'Content-Type': 'application/json' }
    const reply = await postToService('/client/network/check', { timeout: 5000, headers })
    if (reply.code !== 200) return { success: false as const }
    const { online, public_ip: publicIp, server_time: serverTime } = reply.data as NetworkStatus
    console.log('网络检测成功，公网IP:', publicIp)
    return { success: true as const, online, publicIp, serverTime }
  } catch (error) {
    console.error('网络检测失败:', messageOf(error))
    return { success: false as const, error: messageOf(error) }
  }
}

/**
 * A form with one file and some fields. The file is read while it is sent, and exactly as far as it
 * was measured, because `app.log` grows meanwhile.
 */
function fileForm(field: string, path: string, size: number, fields: Record<string, string>) {
  const boundary = `----mensaro${crypto.randomUUID()}`
  const part = (name: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${name}"`
  const filename = basename(path).replace(/["\r\n]/g, encodeURIComponent)
  const head = Buffer.from(
    `${part(field)}; filename="${filename}"\r\nContent-Type: application/octet-stream\r\n\r\n`,
  )
  const rest = Object.entries(fields).map(([name, value]) => `${part(name)}\r\n\r\n${value}\r\n`)
  const tail = Buffer.from(`\r\n${rest.join('')}--${boundary}--\r\n`)
  return {
    headers: {
      'Content-Type': `multipart/form-data; boundary=${boundary}`,
      'Content-Length': String(head.length + size + tail.length),
    },
    body: (async function* () {
      yield head
      if (size > 0) yield* createReadStream(path, { end: size - 1 })
      yield tail
    })(),
  }
}

interface Upload {
  name: string
  path: string
  field: string
  timeout: number
}

type UploadResult =
  { success: true; message: string; data: unknown } | { success: false; message: string }

async function upload(
  file: string,
  { name, path, field, timeout }: Upload,
  largest = Infinity,
): Promise<UploadResult> {
  try {
    const stats = statSync(file, { throwIfNoEntry: false })
    if (!stats) return { success: false, message: `${name}文件不存在` }
    if (stats.size > largest)
      return { success: false, message: '日志文件超过100MB限制，请压缩后上传' }
    console.log(`开始上传${name}: ${file} (${megabytes(stats.size)}MB)`)
    const fields = { ...(await collectSystemInfo()), report_time: String(Date.now()) }
    const reply = await postToService(path, {
      timeout,
      ...fileForm(field, file, stats.size, fields),
    })
    console.log(`${name}上传响应:`, reply)
    if (reply.code !== 200) return { success: false, message: reply.message || `${name}上传失败` }
    return { success: true, message: `${name}上传成功`, data: reply.data }
  } catch (error) {
    console.error(`${name}上传失败:`, error)
    return { success: false, message: messageOf(error) }
  }
}

const hostLog = {
  name: '日志',
  path: '/client/device/log-upload',
  field: 'log_file',
  timeout: 60_000,
}
const errorLog = {
  name: '错误日志',
  path: '/client/device/error-upload',
  field: 'error_file',
  timeout: 30_000,
}

export const uploadLog = (file: string) => upload(file, hostLog, 100 * MEGABYTE)
export const uploadErrorLog = (file: string) => upload(file, errorLog)
