import { accessSync, constants } from 'node:fs'
import { messageOf } from '@/common/error'
import { getBackupDir, isPathSafe } from '@/host/utils/backupFiles'

/** Ends a backup request with a text for the user and a code of its own. */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    message: string,
    readonly details?: Record<string, unknown>,
  ) {
    super(message)
  }
}

export function check(condition: boolean, code: string, message: string): void {
  if (!condition) throw new Refusal(code, message)
}

/** Runs one step of a request; `{reason}` in the text stands for what made it fail. */
export async function step<T>(
  code: string,
  message: string,
  work: () => T | Promise<T>,
  details?: Record<string, unknown>,
): Promise<T> {
  try {
    return await work()
  } catch (error) {
    console.error(`[Backup] ${code}:`, error)
    const { code: errorCode } = error as NodeJS.ErrnoException
    const text = message.replace('{reason}', () => messageOf(error))
    throw new Refusal(code, text, { ...details, errorCode })
  }
}

interface CodedFailure {
  success: false
  message: string
  error: string
  details?: Record<string, unknown>
  data?: undefined
}

/** The reply of a request: what `work` tells, or why it failed. */
export async function answerWithCode<T extends object>(
  action: string,
  work: () => T | Promise<T>,
): Promise<({ success: true } & T) | CodedFailure> {
  try {
    return { success: true, ...(await work()) }
  } catch (error) {
    if (error instanceof Refusal) {
      const { code, message, details } = error
      return { success: false, message, error: code, details }
    }
    console.error(`${action}失败:`, error)
    const { name, code, stack } = error as NodeJS.ErrnoException
    return {
      success: false,
      message: `${action}失败: ${messageOf(error)}`,
      error: 'UNKNOWN_ERROR',
      details: { errorName: name, errorCode: code, errorStack: stack },
    }
  }
}

function allows(path: string, mode: number): boolean {
  try {
    accessSync(path, mode)
    return true
  } catch {
    return false
  }
}
export const isReadable = (path: string): boolean => allows(path, constants.R_OK)
export const isWritable = (path: string): boolean => allows(path, constants.W_OK)

export function checkInBackupDir(path: string, message = '无效的备份文件路径'): void {
  if (isPathSafe(path, getBackupDir())) return
  console.error('[Backup] 检测到路径遍历尝试:', path)
  throw new Refusal('INVALID_PATH', message)
}
