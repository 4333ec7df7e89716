import type { LogLine } from '@/host/bridge/events'

type Level = 'INFO' | 'SUCCESS' | 'WARNING' | 'ERROR'

/** The log of a search or test: each line is told at once and kept for the reply. */
export function createDeviceLog(tell: (line: LogLine) => void) {
  const lines: LogLine[] = []
  const at = (level: Level) => (message: string) => {
    const line = { timestamp: new Date().toISOString(), level, message }
    console.log(`[${level}] ${message}`)
    lines.push(line)
    tell(line)
  }
  return {
    lines,
    info: at('INFO'),
    success: at('SUCCESS'),
    warning: at('WARNING'),
    error: at('ERROR'),
  }
}

export type DeviceLog = ReturnType<typeof createDeviceLog>
