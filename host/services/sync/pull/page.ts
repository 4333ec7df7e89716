import { isRecord } from '@/common/json'
import { isTypeOf, TYPE_TO_TABLE_PULL, type PulledType } from '@/host/services/sync/dataTypes'
import { textOf, type Fields } from '@/host/services/sync/fields'
import { log } from '@/host/services/sync/log'

export interface Page {
  /** A list of items for each data type, in the reply's order. */
  changes: Fields
  /** A list of cloud ids for each data type. */
  deletions: Fields
  hasMore: boolean
  serverTime: string
  syncToken: string
}

/** Refuses what cannot be read: passing over it would move the watermark past those rows. */
export function readPage(data: unknown): Page {
  if (!isRecord(data)) throw new Error('云端应答缺少拉取结果')
  const changes = data.changes ?? {}
  const deletions = data.deletions ?? {}
  const isUnreadable = ([type, items]: [string, unknown]) =>
    isTypeOf(TYPE_TO_TABLE_PULL, type) && !Array.isArray(items ?? [])
  if (!isRecord(changes) || !isRecord(deletions) || Object.entries(changes).some(isUnreadable))
    throw new Error('云端应答格式不正确')
  const { hasMore, serverTime, syncToken } = data
  return {
    changes,
    deletions,
    hasMore: Boolean(hasMore),
    serverTime: textOf(serverTime),
    syncToken: textOf(syncToken),
  }
}

const filledLists = (lists: Fields) =>
  Object.entries(lists).filter(
    (entry): entry is [string, unknown[]] => Array.isArray(entry[1]) && entry[1].length > 0,
  )

/** The lists that hold something and whose type has a table here. */
export function knownLists(lists: Fields): [PulledType, unknown[]][] {
  return filledLists(lists).filter((entry): entry is [PulledType, unknown[]] => {
    const known = isTypeOf(TYPE_TO_TABLE_PULL, entry[0])
    if (!known) log.warn('未知的数据类型:', entry[0])
    return known
  })
}

/** An id as its exact digits. */
export function cloudIdOf(value: unknown): string | undefined {
  const text = typeof value === 'number' ? String(value) : textOf(value)
  return text !== '0' && /^-?\d+$/.test(text) ? text : undefined
}

/** Where the next page begins: after the last item in the reply's order. */
export function cursorOf({ changes }: Page): Fields | undefined {
  const last = filledLists(changes).at(-1)?.[1].at(-1)
  if (!isRecord(last) || !last.updatedAt || last.id === undefined) return undefined
  return { cursorUpdatedAt: last.updatedAt, cursorId: last.id }
}

/** One text for each thing that the page tells. */
export function contentsOf({ changes, deletions }: Page): string[] {
  const identify = (item: unknown) =>
    isRecord(item) && cloudIdOf(item.id)
      ? `${item.id} ${textOf(item.updatedAt)}`
      : JSON.stringify(item)
  return [...filledLists(changes), ...filledLists(deletions)].flatMap(([type, items]) =>
    items.map((item) => `${type} ${identify(item)}`),
  )
}
