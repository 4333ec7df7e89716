/*
 * Plays head office for one store in memory: it takes the frames that tills push and hands out
 * changes page by page. Rows are held by cloud id in `filed` and, where they have a key, by that
 * key in `byKey`, so a row pushed again meets its earlier self. Each change stamps the row with
 * the books' own clock and raises its version. `take` uses the version to refuse stale pushes, and
 * `page` uses the stamp to find what a till lacks.
 */
import type { Id } from '@/common/id'
import { formatLocalDateTime } from '@/common/time'

export type Fields = Record<string, unknown>

export interface Frame {
  id: Id
  operation: 'UPSERT' | 'DELETE'
  data: Fields
  version?: number | null
}

/** Why a frame was not taken, with head office's own row if a newer one was the reason. */
interface Refusal {
  reason: string
  serverData?: Fields
}

interface Filed {
  id: string
  type: string
  /** What a till's row is recognised by when it comes again; none for head office's own. */
  key?: string
  data: Fields
  version: number
  updatedAt: string
}

export interface PullRequest {
  lastSyncTime: string
  dataTypes: string[]
  limit: number
  cursorUpdatedAt?: string
  cursorId?: Id
}

/**
 * Local ids repeat from till to till, so the device number is part of the key.
 */
const byTerminal = (localId: string) => (data: Fields) => `${data.deviceNo}:${data[localId]}`

/**
 * Types that are not listed go by device number and the row's `id`.
 */
const keys: Record<string, (data: Fields) => unknown> = {
  member: (data) => data.phone,
  member_transaction: byTerminal('localTransactionId'),
  member_gift: byTerminal('localGiftId'),
  points_exchange_record: (data) => data.localRecordId,
  member_coupon: (data) => data.couponNo,
  shift_record: byTerminal('localShiftId'),
  order: (data) => data.orderNo,
  payment_record: (data) =>
    data.outTradeNo ?? data.tradeNo ?? [data.orderNo, data.payMethod, data.amount, data.tradeType],
  order_item_refund: (data) => [data.orderNo, data.id],
  order_item_addition: (data) => [data.orderNo, data.id],
  order_additional_fee: (data) => [data.orderNo, data.id],
  dish: byTerminal('localDishId'),
  stock_adjustment: byTerminal('localAdjustmentId'),
  stock_check: byTerminal('localCheckId'),
}

/** They come down too, and a till may only change the version that it has seen. */
const versioned = ['member', 'dish', 'combo_package', 'employee']
/**
 * Such a row is never altered: sent again, it counts as taken and the first copy stays.
 */
const appendOnly = ['member_transaction', 'shift_record', 'stock_adjustment']
/**
 * All that a till may change in a dish that head office made.
 */
const storesPartOfDish = ['price', 'status', 'stock', 'stockEnabled']
const references = ['member', 'employee', 'operator', 'dish', 'coupon']

/** A till's local references become cloud ids, or nothing. */
function withCloudIds(data: Fields): Fields {
  const mapped = { ...data }
  for (const name of references) {
    // With `dishId` 7 and `dishServerId` '19' the result has `dishId` '19'. Without a cloud id it
    // becomes null, so a till's local number is never mistaken for one.
    if (`${name}Id` in data) mapped[`${name}Id`] = data[`${name}ServerId`] ?? null
  }
  if (Array.isArray(data.items)) mapped.items = data.items.map(withCloudIds)
  return mapped
}

/**
 * Rows of the same second are ordered by id, which gives paging a fixed order. The ids are beyond
 * what a number holds exactly, hence BigInt.
 */
const order = (a: Pick<Filed, 'updatedAt' | 'id'>, b: typeof a) =>
  a.updatedAt.localeCompare(b.updatedAt) || Number(BigInt(a.id) - BigInt(b.id))

/** Head office's data of one store, on a clock that moves only when it is told to. */
export function openBooks(storeId: string) {
  const filed = new Map<string, Filed>()
  const byKey = new Map<string, Filed>()
  const deleted: Filed[] = []
  let clock = new Date(2030, 0, 1, 9).getTime()
  let lastId = 1_900_000_000_000_000_001n

  const now = () => formatLocalDateTime(new Date(clock))
  const rows = (type: string) => [...filed.values()].filter((row) => row.type === type)

  function add(type: string, data: Fields, key?: string): string {
    const id = String((lastId += 10_000_019n))
    const row = { id, type, key, data, version: 1, updatedAt: now() }
    filed.set(id, row)
    if (key) byKey.set(key, row)
    return id
  }

  function change(id: Id, data: Fields): void {
    const row = filed.get(String(id))!
    // Alters the object in place, because `filed` and `byKey` share it.
    Object.assign(row, { data: { ...row.data, ...data }, updatedAt: now() })
    row.version++
  }

  function remove(id: Id): void {
    const row = filed.get(String(id))
    // An unknown id is passed over, so a deletion may be sent twice.
    if (!row) return
    filed.delete(row.id)
    byKey.delete(row.key ?? '')
    // Stamped with the time of the deletion, or a till that synced after the last change would not
    // hear of it.
    deleted.push({ ...row, updatedAt: now() })
  }

  function replaceComboItems(comboId: string, items: Fields[]): void {
    for (const old of rows('combo_package_item')) if (old.data.comboId === comboId) remove(old.id)
    for (const item of items) add('combo_package_item', { ...item, comboId, storeId })
  }

  const dataOf = ({ id, data, version }: Filed): Fields => ({ ...data, id, version })

  /** Files one pushed frame, or refuses it. */
  function take(type: string, { id, operation, data: sent, version }: Frame): Refusal | void {
    if (operation === 'DELETE') {
      const row = filed.get(String(id))
      // A row without a key is head office's own, and tills may not delete it.
      return row && !row.key ? { reason: '无权通过同步修改全局数据' } : remove(id)
    }
    const key = `${type}:${(keys[type] ?? byTerminal('id'))(sent)}`
    // A cloud id goes before the key. If it is no longer filed, the frame is refused below and not
    // added anew.
    const held = sent.serverId ? filed.get(String(sent.serverId)) : byKey.get(key)
    if (sent.serverId && !held) return { reason: '记录不存在' }
    if (held && appendOnly.includes(type)) return
    // A frame without a version counts as 1. If the held row is at 3, a frame with 2 is refused
    // and gets the newer row back.
    if (held && versioned.includes(type) && Number(version ?? 1) < held.version)
      return { reason: '云端版本较新', serverData: { ...dataOf(held), updatedAt: held.updatedAt } }
    if (held && type === 'dish' && !held.key) {
      return change(held.id, Object.fromEntries(storesPartOfDish.map((name) => [name, sent[name]])))
    }
    const data = withCloudIds(sent)
    if (type === 'employee') {
      // The held row itself is left out, so an employee can be sent again under the same name.
      if (rows(type).some((row) => row !== held && row.data.username === data.username))
        return { reason: '用户名已存在' }
      data.passwordHash = data.password
    }
    if (type === 'combo_package') data.localComboId = id
    // The terminal that made a row stays its maker, whoever changes it later.
    const origin = Object.entries(held?.data ?? {}).filter(([name]) =>
      /^local|^deviceNo/.test(name),
    )
    // The old origin is spread last, so it wins over what the frame says.
    if (held) change(held.id, { ...data, ...Object.fromEntries(origin) })
    const cloudId = held?.id ?? add(type, { ...data, storeId }, key)
    // The items are replaced as a whole: the old ones go down as deletions, the new ones under new
    // ids.
    if (type === 'combo_package') replaceComboItems(cloudId, data.items as Fields[])
  }

  function page({ lastSyncTime, dataTypes, limit, cursorUpdatedAt, cursorId }: PullRequest) {
    // Includes the very second of the last sync. A till may get a row twice, but misses none that
    // was changed later in that second.
    const wanted = (row: Filed) => dataTypes.includes(row.type) && row.updatedAt >= lastSyncTime
    // The cursor names the last row received, and only rows after it in `order` are left.
    const cursor = cursorUpdatedAt && { updatedAt: cursorUpdatedAt, id: String(cursorId) }
    const left = [...filed.values()]
      .filter((row) => wanted(row) && (!cursor || order(row, cursor) > 0))
      .sort(order)
    const changes: Record<string, Fields[]> = {}
    for (const row of left.slice(0, limit)) {
      const { id, type, version, updatedAt } = row
      const list = changes[type] ?? []
      list.push({ id, data: dataOf(row), updatedAt, version })
      // The till goes on from the last item of the last list.
      delete changes[type]
      changes[type] = list
    }
    const hasMore = left.length > limit
    const deletions: Record<string, string[]> = {}
    // Deletions come with the last page only, after all changes. Exactly `limit` rows left make
    // that page the last.
    if (!hasMore)
      for (const { type, id } of deleted.filter(wanted)) (deletions[type] ??= []).push(id)
    return { changes, deletions, hasMore, serverTime: now() }
  }

  return {
    now,
    // Until this is called, all changes carry the same time.
    advance: (seconds: number) => void (clock += seconds * 1000),
    rows,
    /** A row of head office's own; answers its cloud id. */
    add: (type: string, data: Fields) =>
      add(type, data, type === 'member' ? `member:${data.phone}` : undefined),
    change,
    remove,
    take,
    page,
  }
}
