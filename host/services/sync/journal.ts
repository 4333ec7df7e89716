import { isDeepStrictEqual } from 'node:util'
import { messageOf } from '@/common/error'
import type { EventChannel, Events } from '@/host/bridge/events'
import { sendTo, sendToAll } from '@/host/bridge/server'
import type { Connection } from '@/host/db/connection'
import type { AppWindow } from '@/shell/windows'
import { log, orLog } from './log'

type Direction = 'pull' | 'push'

export interface SyncFailure {
  direction: Direction
  /** "-" for a failure that belongs to no type. */
  dataType: string
  count: number
  reason: string
  /** Of the row that it concerns. */
  name?: string
  /** What head office says of it. */
  cause?: string
  /** The key in `sync_config` of a note that somebody has to close. */
  note?: string
  /**
   * Another entry or a note tells it more exactly, the row goes again by itself, or it concerns a
   * dish that is sold out anyway.
   */
  needsNobody?: boolean
}

interface SyncLogRow {
  id: number
  direction: Direction | 'auth'
  status: 'success' | 'partial' | 'failed'
  data_type: string
  count: number
  message: string
  /** The failures as JSON, or empty. */
  detail: string
  /** UTC. */
  created_at: string
}

type Stage = 'auth' | 'pull' | 'collect' | 'push' | 'retry' | 'done'

/** What the user gets to see of sync: events, the latest failures and the log. */
export class Journal {
  mainWindow: AppWindow | undefined
  lastFailures: SyncFailure[] = []
  /** What the last push of everything left undone, while others have sent only a few types. */
  private leftUndone: SyncFailure[] | undefined

  constructor(private readonly getDb: () => Connection) {}

  sendToRenderer<C extends EventChannel>(channel: C, payload: Events[C]): void {
    sendTo<EventChannel>(this.mainWindow, channel, payload as never)
  }

  /** Every window that sells reads its menu again. */
  menuChanged(): void {
    sendToAll('dish:changed')
  }

  sendProgress(stage: Stage, message: string, current = 0, total = 0): void {
    this.sendToRenderer('sync:progress', { stage, current, total, message })
  }

  /** One of a few `types` alone says nothing of the rows of others that were refused. */
  begin(direction: Direction, types?: string[]): void {
    if (direction === 'push') {
      const former = this.leftUndone ?? this.failuresOf('push')
      this.leftUndone = types && former.filter(({ dataType }) => !types.includes(dataType))
    }
    this.lastFailures = this.lastFailures.filter((entry) => entry.direction !== direction)
  }

  recordFailure(
    direction: Direction,
    dataType: string,
    count: number,
    reason: string,
    more: Pick<SyncFailure, 'name' | 'cause' | 'needsNobody'> = {},
  ): void {
    this.lastFailures.push({ direction, dataType: dataType || '-', count, reason, ...more })
  }

  markNeedsNobody(dataType: string, reason: string, cause?: string): void {
    const entry = this.lastFailures.find(
      (each) =>
        each.dataType === dataType &&
        each.reason === reason &&
        each.cause === cause &&
        !each.needsNobody,
    )
    if (entry) entry.needsNobody = true
  }

  /** Those of the latest pull and push, and what that push says nothing of. An outage is told once. */
  get standingFailures(): SyncFailure[] {
    const older = (this.leftUndone ?? []).filter(
      (entry) => !this.lastFailures.some((each) => isDeepStrictEqual(each, entry)),
    )
    return [...older, ...this.lastFailures]
  }

  failuresOf(direction: Direction): SyncFailure[] {
    return this.lastFailures.filter((entry) => entry.direction === direction)
  }

  /** A pull or push has run to its end. */
  finished(direction: Direction, count: number, message: string): void {
    const failures = this.failuresOf(direction)
    const status = failures.length > 0 ? 'partial' : 'success'
    this.writeSyncLog({ direction, status, count, message, detail: JSON.stringify(failures) })
  }

  /** A pull or push has broken off; the result is its reply. */
  failed(direction: Direction, error: unknown) {
    const message = messageOf(error)
    log.error(direction === 'pull' ? '拉取失败:' : '推送失败:', message)
    if (!this.lastFailures.some((each) => each.direction === direction && each.reason === message))
      this.recordFailure(direction, '-', 0, message)
    this.writeSyncLog({ direction, status: 'failed', message })
    this.sendToRenderer('sync:failed', { direction, message })
    return { success: false as const, message }
  }

  writeSyncLog(
    entry: Pick<SyncLogRow, 'direction' | 'status' | 'message'> & Partial<SyncLogRow>,
  ): void {
    const { direction, status, count = 0, message, detail = '' } = entry
    if (status === 'failed' && this.isKnownSignInFailure(direction, message)) return
    orLog('写入同步日志失败:', () =>
      this.getDb()
        .prepare(
          `INSERT INTO sync_log (direction, status, data_type, count, message, detail)
           VALUES (?, ?, '', ?, ?, ?)`,
        )
        .run(direction, status, count, message, detail),
    )
  }

  /** With a wrong key every attempt fails, several a minute, and the log would hold nothing else. */
  private isKnownSignInFailure(direction: SyncLogRow['direction'], message: string): boolean {
    const last = this.readSyncLog(3)
    const other = last.findIndex((row) => row.status !== 'failed' || row.message !== message)
    const said = last.slice(0, other < 0 ? undefined : other).map((row) => row.direction)
    return said.includes('auth') && said.includes(direction)
  }

  readSyncLog(limit?: number): SyncLogRow[] {
    return (
      orLog('读取同步日志失败:', () =>
        this.getDb()
          .prepare('SELECT * FROM sync_log ORDER BY id DESC LIMIT ?')
          .all<SyncLogRow>(limit || 50),
      ) ?? []
    )
  }
}
