import { createLogger } from '@/host/utils/log'

export const log = createLogger('SyncService')

/** For a step whose failure must not stop the steps after it. */
export function orLog<T>(failureLabel: string, work: () => T): T | undefined {
  try {
    return work()
  } catch (error) {
    log.error(failureLabel, error)
    return undefined
  }
}
