import { messageOf } from '@/common/error'
import { getDb } from '@/host/db'
import type { Connection } from '@/host/db/connection'
import { isDue } from '@/host/db/syncMarks'
import { withTimeout } from '@/host/utils/timeout'
import type { AppWindow } from '@/shell/windows'
import { AgreedFields } from './agreedFields'
import { SyncConfig, type ConfigChange } from './config'
import { PULL_DEFAULT_TYPES, PUSH_DEFAULT_TYPES } from './dataTypes'
import type { Engine } from './engine'
import { localizeCloudImages } from './images/cloudImageLocalizer'
import { Journal, type SyncFailure } from './journal'
import { log, orLog } from './log'
import { closeLostChange, readLostChanges } from './lostChanges'
import { countPending, processPendingQueue } from './pendingQueue'
import { closeParked, isNoted, readParked } from './pull/parked'
import { bindNewMembers, doPull, type PullResult } from './pull/pull'
import { hasWaiting } from './push/collect'
import { doPush, type PushResult } from './push/push'
import { pushedTypes } from './push/rules'

const INTERVAL_MS = 300_000
const LAST_PUSH_WITHIN = 5000
const SWITCHED_OFF = { success: false, message: '同步未启用' } as const

/** Decides when the store exchanges its data with head office. */
export class SyncService implements Engine {
  readonly config: SyncConfig
  readonly journal: Journal
  readonly agreed = new AgreedFields()
  unexplainedPushes = 0
  readonly refused: Engine['refused'] = new Map()
  newMembersWait = false

  private timer: NodeJS.Timeout | undefined
  private scheduledPushTimer: NodeJS.Timeout | undefined
  private stopped = false
  private cycleInFlight = false
  private running: Promise<PushResult> | undefined
  /** What did not get through the last time. */
  private readonly failing = new Set<'pull' | 'push'>()

  constructor(private readonly getDb: () => Connection) {
    this.config = new SyncConfig(getDb)
    this.journal = new Journal(getDb)
  }

  get db(): Connection {
    return this.getDb()
  }

  get pushInFlight(): boolean {
    return this.running !== undefined
  }

  load(): void {
    this.config.load()
    this.agreed.load(this.config.unseenPush)
  }

  /** Does not wait for the first cycle. */
  init(): void {
    this.load()
    if (this.config.enabled && this.config.isComplete) this.start()
  }

  /** The only window that hears of sync and of online orders. */
  setMainWindow(window: AppWindow): void {
    this.journal.mainWindow = window
  }

  saveConfig(fields: ConfigChange): void {
    const { account } = this.config
    this.config.change(fields)
    if (this.config.account !== account) this.agreed.load(this.config.unseenPush)
  }

  enable(account?: ConfigChange | null): void {
    if (account) {
      const { serverUrl = '', storeId = '', secretKey = '', deviceName } = account
      this.saveConfig({ serverUrl, storeId, secretKey, deviceName })
    }
    this.config.setEnabled(true)
    this.start()
  }

  disable(): void {
    this.config.setEnabled(false)
    this.stop()
  }

  start(): void {
    clearInterval(this.timer)
    this.stopped = false
    this.timer = setInterval(() => void this.syncCycle(), INTERVAL_MS)
    void this.syncCycle()
  }

  /** A push that is under way goes on to its end. */
  stop(): void {
    this.stopped = true
    clearInterval(this.timer)
    clearTimeout(this.scheduledPushTimer)
    this.timer = this.scheduledPushTimer = undefined
  }

  getStatus() {
    const { enabled, serverUrl, storeId, deviceId, deviceNo, deviceName, lastSyncTime } =
      this.config
    return {
      enabled,
      serverUrl,
      storeId,
      deviceId,
      deviceNo,
      deviceName,
      lastSyncTime,
      isRunning: this.timer !== undefined,
      isFailing: this.failing.size > 0,
      hasFailures: this.getFailures().some(({ needsNobody }) => !needsNobody),
      pendingCount: countPending(this.db),
    }
  }

  /** Those of the latest pull and push, and what waits for a person. */
  getFailures(): SyncFailure[] {
    const parked = orLog('读取待人工处理记录失败:', () => readParked(this.db)) ?? []
    const hasNote = ({ reason, name }: SyncFailure) =>
      parked.some(({ failure }) => failure.reason === reason && failure.name === name)
    return [
      ...this.journal.standingFailures.filter((failure) => !hasNote(failure)),
      ...parked.flatMap(({ failure, isClosed }) => (isClosed ? [] : failure)),
      ...(orLog('读取会员冲突记录失败:', () => readLostChanges(this.db)) ?? []),
    ]
  }

  /** Somebody has seen to what it tells. */
  closeNote(note: string): void {
    closeParked(this.db, note)
    closeLostChange(this.db, note)
  }

  async pull(dataTypes?: readonly string[] | null): Promise<PullResult> {
    if (!this.config.enabled) return SWITCHED_OFF
    const result = await this.watched('pull', doPull(this, dataTypes ?? PULL_DEFAULT_TYPES))
    // One that breaks off may have brought something all the same.
    if (!result.success || result.appliedCount > 0) this.journal.menuChanged()
    if (this.config.serverUrl)
      void localizeCloudImages(this.db, this.config.origin).then(
        (hasNew) => hasNew && this.journal.menuChanged(),
      )
    return result
  }

  private async watched<Result extends { success: boolean }>(
    direction: 'pull' | 'push',
    work: Promise<Result>,
  ): Promise<Result> {
    const result = await work
    if (result.success) this.failing.delete(direction)
    else this.failing.add(direction)
    return result
  }

  /** One at a time: a second push would take the marks of the first for its own. */
  async push(dataTypes?: readonly string[] | null): Promise<PushResult> {
    if (!this.config.enabled) return SWITCHED_OFF
    if (this.stopped) return { success: false, message: '同步已停止', skipped: true }
    if (this.pushInFlight) return { success: false, message: '推送进行中，本次跳过', skipped: true }
    this.running = this.pushAfterNews([...new Set(dataTypes ?? PUSH_DEFAULT_TYPES)])
    try {
      return await this.running
    } finally {
      this.running = undefined
    }
  }

  /** One that waits to go up, and that the other till may have registered too. */
  private hasNewMember(): boolean | undefined {
    const sql = `SELECT 1 FROM members m
      WHERE ${isDue('m')} AND (server_id IS NULL OR ${isNoted('member', 'm')})`
    return orLog('查找新会员失败:', () => this.db.prepare(sql).get() !== undefined)
  }

  /** A restored till hears first what head office holds, and one with a new member whom it knows. */
  private async pushAfterNews(dataTypes: string[]): Promise<PushResult> {
    const { restoredFrom } = this.config
    const news = restoredFrom ? await this.pull() : undefined
    if (news?.success === false) return news
    const isNeeded = !news && dataTypes.includes('member') && this.hasNewMember()
    const failure = isNeeded ? await bindNewMembers(this) : undefined
    this.newMembersWait = failure !== undefined
    const result = await this.watched('push', doPush(this, dataTypes))
    return result.success && failure ? failure : result
  }

  /** The other tills would miss the evening's last recharges until this one is started again. */
  async pushBeforeEnd(): Promise<void> {
    const { enabled, isComplete } = this.config
    if (!enabled || !isComplete || !this.db.open || !hasWaiting(this, pushedTypes)) return
    const lastPush = Promise.resolve(this.running).then(() => this.push())
    await withTimeout(lastPush, LAST_PUSH_WITHIN, '关闭前的推送')
  }

  /** Any number of calls within `throttleMs` cause one push, of the first call's types. */
  schedulePush(dataTypes: string[], throttleMs = 30_000): void {
    if (!this.config.enabled || this.scheduledPushTimer) return
    this.scheduledPushTimer = setTimeout(() => {
      this.scheduledPushTimer = undefined
      this.push(dataTypes)
        .then((result) => {
          if (!result.success && result.skipped) this.schedulePush(dataTypes, throttleMs)
        })
        .catch((error: unknown) => log.error('即时推送失败（周期同步兜底）:', messageOf(error)))
    }, throttleMs)
  }

  /** Never fails, and does nothing while another cycle runs. */
  async syncCycle(): Promise<void> {
    if (this.cycleInFlight || !this.config.enabled || !this.db.open) return
    this.cycleInFlight = true
    try {
      await this.push()
      await this.pull()
      const isSeen = !this.config.unseenPush
      await processPendingQueue(this.db, (dataTypes) => this.push(dataTypes))
      if (isSeen && this.config.unseenPush) await this.pull()
    } catch (error) {
      log.error('同步周期执行失败:', error)
    } finally {
      this.cycleInFlight = false
    }
  }
}

export const syncService = new SyncService(getDb)
