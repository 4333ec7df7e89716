/*
 * Puts the host's sync data into words for the settings page: counts, directions, results,
 * failures and progress. An unknown direction or status is shown as it came, or as a dash when
 * empty, so a new value from the host breaks nothing.
 */
import { dataTypeName } from '@/common/dataTypeNames'
import type { Events } from '@/host/bridge/events'
import { plainReason } from '@/ui/lib/plainReason'

/** A count below zero is one that the host could not make. */
export const waitingRowsText = (counts: Record<string, number>): string =>
  Object.entries(counts)
    .filter(([, count]) => count !== 0)
    .map(([type, count]) => `${dataTypeName(type)} ${count < 0 ? '统计异常' : `${count} 条`}`)
    .join('、')

const directions: Record<string, string> = { pull: '拉取', push: '推送', auth: '认证' }

export const directionLabel = (direction: string) => directions[direction] ?? (direction || '-')

export type Look = { label: string; tone: 'success' | 'warning' | 'danger' | 'info' }

const results: Record<string, Look> = {
  success: { label: '成功', tone: 'success' },
  partial: { label: '部分成功', tone: 'warning' },
  failed: { label: '失败', tone: 'danger' },
}

export const resultLook = (status: string): Look =>
  results[status] ?? { label: status || '-', tone: 'info' }

interface Failure {
  reason: string
  name?: string
  cause?: string
  note?: string
}

const wordsOf = ({ reason, cause }: Failure) => [reason, cause].filter(Boolean).join('：')

/**
 * A note always needs someone, and otherwise the wording decides. The raw words are tested, before
 * plainReason rewrites them for display.
 */
export const needsPerson = (failure: Failure) =>
  !!failure.note || /云端已删除|待人工处理/.test(wordsOf(failure))

export const reasonText = (failure: Failure): string =>
  [
    needsPerson(failure) && '[待人工处理] ',
    failure.name && `「${failure.name}」`,
    plainReason(wordsOf(failure)),
  ]
    .filter(Boolean)
    .join('')

/**
 * 1 of 3 gives 33, and 7 of 5 is capped at 100. A total of 0 counts as finished, which also avoids
 * dividing by it.
 */
export const percentOf = ({ stage, current, total }: Events['sync:progress']): number =>
  stage !== 'done' && total > 0 ? Math.min(100, Math.round((current / total) * 100)) : 100
