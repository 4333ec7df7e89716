import { randomUUID } from 'node:crypto'
import { isProtected } from '@/common/protectedText'
import type { Connection } from '@/host/db/connection'
import { protectText, unprotectText } from '@/shell/protect'
import { log, orLog } from './log'

/** What the settings may change. */
export type ConfigChange = {
  [key in 'serverUrl' | 'storeId' | 'secretKey' | 'lastSyncTime' | 'deviceName']?: string | null
}

const TEXT_KEYS = [
  'serverUrl',
  'storeId',
  'secretKey',
  'deviceId',
  'deviceName',
  'syncToken',
  'lastSyncTime',
  'conflictStrategy',
  'unseenPush',
  'sentLedger',
  'restoredFrom',
] as const

type TextKey = (typeof TEXT_KEYS)[number]

const LEGACY_KEYS = {
  serverUrl: 'sync_server_url',
  storeId: 'sync_store_id',
  secretKey: 'sync_secret_key',
} as const

const isSecret = (key: string) => key === 'secretKey' || key === 'syncToken'

const withoutEndSlashes = (address: string) => address.replace(/\/+$/, '')

export const wholeNumberOf = (value: unknown): number | null =>
  /^\s*-?\d{1,15}\s*$/.test(String(value)) ? Number(value) : null

/** The values in force, and their rows in `sync_config`. A value that cannot be stored holds. */
export class SyncConfig {
  enabled = false
  serverUrl = ''
  storeId = ''
  secretKey = ''
  deviceId = ''
  deviceNo: number | null = null
  deviceName = ''
  syncToken = ''
  lastSyncTime = ''
  conflictStrategy = ''
  /** Tells of the last pushes until a pull has brought what head office made of their rows. */
  unseenPush = ''
  /** The last entry of the members' ledger that has gone into the balances up there. */
  sentLedger = ''
  /** From a restore to the first pull after it: the terminal number of the backup, or 0. */
  restoredFrom = ''

  /** Grows with each change of server, store or secret, so that late replies can be told. */
  account = 0

  /** Their rows stay as they are: the key storage may only be locked. */
  private readonly undecryptable = new Set<TextKey>()

  constructor(private readonly getDb: () => Connection) {}

  get isComplete(): boolean {
    return Boolean(this.serverUrl && this.storeId && this.secretKey)
  }

  get strategy(): string {
    return this.conflictStrategy || 'SERVER_WINS'
  }

  /** What paths are appended to. */
  get origin(): string {
    return withoutEndSlashes(this.serverUrl)
  }

  load(): void {
    if (!this.getDb()) return log.warn('数据库尚未初始化，跳过配置加载')
    orLog('加载配置失败:', () => {
      this.enabled = ['1', 'true'].includes(this.read('sync_config', 'enabled'))
      this.deviceNo = wholeNumberOf(this.read('sync_config', 'deviceNo'))
      for (const key of TEXT_KEYS) this.loadText(key)
      // Only here, where it is known that none is stored: a failed read must not replace the id.
      if (!this.deviceId) this.set('deviceId', randomUUID())
      for (const key of ['serverUrl', 'storeId', 'secretKey'] as const) {
        if (this[key] || (isSecret(key) && this.undecryptable.size > 0)) continue
        const legacy = this.read('settings', LEGACY_KEYS[key])
        if (legacy) this.set(key, legacy)
      }
    })
  }

  set(key: TextKey, value: string): void {
    this[key] = value
    if (value) this.undecryptable.delete(key)
    if (!this.undecryptable.has(key)) this.store(key, value)
  }

  /** Head office refuses this token, which may have been replaced meanwhile. */
  dropToken(refused: string): void {
    if (refused && this.syncToken === refused) this.set('syncToken', '')
  }

  setEnabled(enabled: boolean): void {
    this.enabled = enabled
    this.store('enabled', enabled ? '1' : '0')
  }

  setDeviceNo(deviceNo: number | null): void {
    this.deviceNo = deviceNo
    this.store('deviceNo', String(deviceNo ?? ''))
  }

  /** Takes the fields that are present, and drops what belonged to the account before. */
  change(fields: ConfigChange): void {
    const given = (key: keyof ConfigChange) =>
      fields[key] === undefined ? this[key] : String(fields[key] ?? '')
    const otherStore =
      withoutEndSlashes(given('serverUrl')) !== this.origin || given('storeId') !== this.storeId
    if (otherStore || given('secretKey') !== this.secretKey) {
      this.account++
      this.set('syncToken', '')
    }
    if (otherStore) this.set('lastSyncTime', '')
    if (fields.secretKey && this.undecryptable.size > 0) this.becomeNewTerminal()
    for (const key of [
      'serverUrl',
      'storeId',
      'secretKey',
      'lastSyncTime',
      'deviceName',
    ] as const) {
      if (fields[key] !== undefined) this.set(key, given(key))
    }
  }

  /** The database came from another computer, which may still sell under its identity. */
  private becomeNewTerminal(): void {
    this.undecryptable.clear()
    this.set('deviceId', randomUUID())
    this.setDeviceNo(null)
    this.set('syncToken', '')
    this.inheritCombos()
  }

  /** Those that are bound by now were made on another till. */
  private inheritCombos(): void {
    const { last } = this.getDb()
      .prepare('SELECT MAX(id) AS last FROM combo_packages WHERE server_id IS NOT NULL')
      .get()!
    this.store('lastInheritedCombo', String(last ?? ''))
  }

  /** The first pull after a restore has told what head office held. */
  restoreIsOver(): void {
    const maker = Number(this.restoredFrom)
    if (maker > 0 && maker !== this.deviceNo) this.inheritCombos()
    this.set('restoredFrom', '')
  }

  private loadText(key: TextKey): void {
    const stored = this.read('sync_config', key)
    const plain = isSecret(key) ? reveal(stored) : stored
    this[key] = plain ?? ''
    if (plain === null) this.undecryptable.add(key)
    else if (isSecret(key) && plain && !isProtected(stored)) this.store(key, plain)
  }

  private read(table: 'sync_config' | 'settings', key: string): string {
    const row = this.getDb().prepare(`SELECT value FROM ${table} WHERE key = ?`).get(key)
    return String(row?.value ?? '')
  }

  private store(key: string, value: string): void {
    orLog(`保存配置失败: ${key}`, () =>
      this.getDb()
        .prepare(
          `INSERT INTO sync_config (key, value) VALUES (?, ?)
           ON CONFLICT (key) DO UPDATE SET value = excluded.value, updated_at = CURRENT_TIMESTAMP`,
        )
        .run(key, isSecret(key) ? protectText(value) : value),
    )
  }
}

const reveal = (stored: string) => orLog('解密配置失败:', () => unprotectText(stored)) ?? null
