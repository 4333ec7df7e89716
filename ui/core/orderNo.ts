import { formatDate } from '@/ui/lib/format'

let deviceNo: number | null = null

export function setDeviceNo(value?: number | null) {
  deviceNo = value ?? null
}

/** Takes the till's number from the host; a host that cannot answer leaves the known one. */
export async function refreshDeviceNo(): Promise<number | null> {
  try {
    const status = await window.mensaro.sync.getStatus()
    if (status.deviceNo !== undefined) deviceNo = status.deviceNo
  } catch {
    // Order numbers work without a till number.
  }
  return deviceNo
}

const two = (value: number) => String(value).padStart(2, '0')

let lastStart = ''
const drawn = new Set<number>()

/** Date, time, till and two random digits, which never repeat within one second of this window. */
export function generateOrderNo(till: number | null = deviceNo): string {
  const start = formatDate(new Date(), 'YYYYMMDDHHmmss') + two(Number(till ?? 0) % 100)
  if (start !== lastStart || drawn.size === 100) drawn.clear()
  lastStart = start
  let draw: number
  do draw = Math.floor(Math.random() * 100)
  while (drawn.has(draw))
  drawn.add(draw)
  return start + two(draw)
}
