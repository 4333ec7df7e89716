import { accessSync, constants } from 'node:fs'
import { messageOf } from '@/common/error'
import { isPathSafe } from '@/host/utils/pathGuard'
import { getBackupDir } from './files'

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

/** `{reason}` in the text stands for what the error says. */
export function refusalFor(
  error: unknown,
  code: string,
  message: string,
  details?: Record<string, unknown>,
): Refusal {
  console.error(`[Backup] ${code}:`, error)
  const { code: errorCode } = error as NodeJS.ErrnoException
  const text = message.replace('{reason}', () => messageOf(error))
  return new Refusal(code, text, { ...details, errorCode })
}

/** Runs one step of a request, whose failure is refused in these words. */
export async function step<T>(
  code: string,
  message: string,
  work: () => T | Promise<T>,
  details?: Record<string, unknown>,
): Promise<T> {
  try {
    return await work()
  } catch (error) {
    throw refusalFor(error, code, message, details)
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
