import type { GuardedStatement } from '@/common/sql'
import { failWithError, refuse, succeed } from './actions'
import { dbTransaction } from './database'
import type { LogEntry } from './staff/operationLog'

/** One opening of a dialog, which can look up what its last press sent. */
export interface Attempt {
  isWritten?: () => Promise<boolean>
}

interface Booking {
  statements: GuardedStatement[]
  /** Asked before they are sent: what it returns tells later whether they stand. */
  watch: () => Promise<() => Promise<boolean>>
}

/** Throws its failure. No guard can tell a second try from a second delivery; the attempt does. */
export async function writeOnce({ statements, watch }: Booking, attempt: Attempt = {}) {
  if (await attempt.isWritten?.()) return 'found'
  attempt.isWritten = await watch()
  const reply = await dbTransaction(statements)
  if (reply.success || (await attempt.isWritten().catch(() => false))) return 'stored'
  throw new Error(reply.error)
}

export function tellFound(): true {
  refuse('上一次提交已经成功，本次没有再提交，请核对')
  return true
}

/** Writes once and tells how it went. */
export async function actOnce(
  attempt: Attempt,
  booking: Booking,
  { failure, success, log }: { failure: string; success: string; log?: LogEntry },
): Promise<boolean> {
  try {
    const outcome = await writeOnce(booking, attempt)
    return outcome === 'found' ? tellFound() : succeed(success, log)
  } catch (error) {
    return failWithError(failure, error)
  }
}
