import { formatSlashDateTime } from '@/common/time'

let failure: string | undefined

/** The timed run that failed, until a backup succeeds, whoever makes it. */
export const getFailure = () => failure

export function noteFailure(reason: string): void {
  failure = `${formatSlashDateTime(new Date())} 的自动备份失败：${reason}`
}

export function endFailure(): void {
  failure = undefined
}
