import { messageOf } from '@/common/error'

/** What every reply of the diagnostics service holds; only `code` 200 is a success. */
interface ServiceReply {
  code?: number
  message?: string
  data?: unknown
}

interface ServiceRequest {
  /** For the reply to begin, and again for it to end. */
  timeout: number
  headers: Record<string, string>
  body?: string | AsyncIterable<Uint8Array>
}

export async function readReply(response: Response): Promise<ServiceReply> {
  const text = await response.text()
  try {
    return JSON.parse(text) ?? {}
  } catch {
    throw new Error('诊断服务的答复不是 JSON')
  }
}

/** Posts to the diagnostics service; `read` takes the reply while the time-out watches over it. */
export async function postToService(
  path: string,
  { timeout, headers, body }: ServiceRequest,
  read = readReply,
): Promise<ServiceReply> {
  const address = process.env.MENSARO_SERVICE_URL?.replace(/\/+$/, '')
  if (!address) throw new Error('未配置诊断服务地址')
  const request = new AbortController()
  const timer = setTimeout(() => request.abort(new Error('请求超时')), timeout)
  try {
    const options = { method: 'POST', headers, body, duplex: 'half', signal: request.signal }
    const response = await fetch(address + path, options as RequestInit)
    timer.refresh()
    return await read(response)
  } catch (error) {
    // Of a connection that fails, only the cause tells something.
    const cause = error instanceof Error && (error.cause as NodeJS.ErrnoException | undefined)
    if (!cause) throw error
    throw new Error(`无法连接诊断服务（${cause.code ?? messageOf(cause)}）`, { cause })
  } finally {
    clearTimeout(timer)
    // Ends a reply that nobody reads.
    request.abort()
  }
}
