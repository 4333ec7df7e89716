/*
 * Builds one log entry, stamped with the current UTC time in ISO form.
 */
import type { LogLine } from '@/host/bridge/events'

export type Level = 'INFO' | 'SUCCESS' | 'WARNING' | 'ERROR'

export const logLine = (level: Level, message: string): LogLine => ({
  timestamp: new Date().toISOString(),
  level,
  message,
})
