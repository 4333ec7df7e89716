/*
 * Checks backups that run by themselves against a real database file and real backup files. Each
 * test gets a new store, fills its `backups` folder through `place`, then calls the module or its
 * channels and looks at what is left in the folder. The module holds its settings and timers
 * beyond a single test, so the hooks load the settings anew before each test and stop the timers
 * after it. Only the parts of the clock that a test needs are faked, because copying and deleting
 * files take real time.
 */
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { AutoBackupConfig } from '@/common/autoBackupConfig'
import { openTestStore } from '@/testing/database'
import {
  calculateNextRun,
  cleanupOldBackups,
  initAutoBackup,
  makeUpOverdueRuns,
  stopAutoBackup,
  updateConfig,
} from './autoBackup'
import { backupHandlers as channels } from './ipc/backup'
import { getConfig } from './services/backup/autoConfig'

for (const method of ['log', 'info', 'warn', 'error'] as const) {
  vi.spyOn(console, method).mockImplementation(() => {})
}

let store: ReturnType<typeof openTestStore>
let folder: string
beforeEach(() => {
  store = openTestStore()
  folder = join(store.dataDir, 'backups')
  mkdirSync(folder)
  initAutoBackup(store.db)
})
// The timers are stopped while the clock is still faked, because a fake timer has to be cleared by
// the fake `clearTimeout`.
afterEach(() => {
  stopAutoBackup()
  vi.useRealTimers()
  store.remove()
})

const HOUR = 3_600_000
const DAY = 24 * HOUR

// The first row is 30 seconds ahead and is raised to the minimum of a minute. `:30` reads as
// 00:30, which at 01:00 has passed, so 23.5 hours remain. `24:00`, `abc` and `25:00` are no times
// and count as 02:00. Weekday 0 seen from Wednesday gives 0 - 3 = -3, and a week more makes 4
// days.
test.each([
  // 2026-01-07 is a Wednesday.
  ['01:59:30', '02:00', undefined, 60_000],
  ['02:00:00', '02:00', undefined, DAY],
  ['01:00:00', ':30', undefined, 23.5 * HOUR],
  ['01:00:00', '24:00', undefined, HOUR],
  ['01:00:00', 'abc', undefined, HOUR],
  ['10:00:00', '03:00', 3, 7 * DAY - 7 * HOUR],
  ['23:00:00', '03:00', 4, 4 * HOUR],
  ['01:00:00', '25:00', 3, HOUR],
  ['12:00:00', '12:00', 0, 4 * DAY],
])('at %s, the run for %s on weekday %s is %s ms ahead', (now, time, weekday, delay) => {
  // A date string without a zone is local time, the same time that the calculation sets its hours
  // in.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(`2026-01-07T${now}`) })
  expect(calculateNextRun(time, weekday)).toBe(delay)
})

const config: AutoBackupConfig = {
  enabled: true,
  dailyEnabled: true,
  dailyTime: '02:00',
  weeklyEnabled: false,
  weeklyDay: 3,
  weeklyTime: '04:00',
  retentionDays: 30,
  maxBackups: 5,
}
/**
 * Writes a row past `updateConfig`, so that it can hold a value the module would not store itself.
 * The module sees it only after the next `initAutoBackup`.
 */
const save = (key: string, value: string | null) =>
  store.db
    .prepare(
      `INSERT INTO settings (key, value) VALUES (?, ?)
      ON CONFLICT (key) DO UPDATE SET value = excluded.value`,
    )
    .run(key, value)

test('settings are kept; missing ones read as their defaults, and broken numbers as none', async () => {
  expect(getConfig()).toMatchObject({ enabled: false, dailyEnabled: true, maxBackups: 100 })
  expect(updateConfig(store.db, config)).toEqual({ success: true, config })
  // Loading again shows that the settings came from the database and not just from memory.
  expect(initAutoBackup(store.db).message).toBe('自动备份已启动')
  expect(getConfig()).toEqual(config)

  // A stored `1` does not count as switched on.
  save('auto_backup_enabled', '1')
  save('auto_backup_weekly_day', null)
  // Leading space, the fraction and the text behind the number are dropped, which leaves 7.
  save('auto_backup_retention_days', ' 7.5天')
  save('auto_backup_max_count', 'many')
  expect(initAutoBackup(store.db).message).toBe('自动备份未启用')
  expect(getConfig()).toEqual({
    ...config,
    enabled: false,
    weeklyDay: 0,
    retentionDays: 7,
    maxBackups: null,
  })

  // SQLite now refuses every write, so saving fails. The settings in memory must stay as loaded,
  // although the refused ones say `enabled: true`.
  store.db.exec('PRAGMA query_only = ON')
  expect(updateConfig(store.db, config)).toEqual({ success: false, error: '保存配置失败' })
  expect(getConfig().enabled).toBe(false)
  // A call that lacks the settings is told so, and stores nothing.
  expect(await channels['autoBackup:updateConfig'](undefined as never)).toMatchObject({
    success: false,
    error: expect.stringContaining('undefined'),
  })
})

test('a time that was cleared is the default, at once and after a restart', () => {
  const defaultTimes = { dailyTime: '02:00', weeklyTime: '03:00' }
  expect(
    updateConfig(store.db, { ...config, dailyTime: null, weeklyTime: null }).config,
  ).toMatchObject(defaultTimes)
  initAutoBackup(store.db)
  expect(getConfig()).toMatchObject(defaultTimes)
})

/** Backup files by name and age in days; those of 'good' are databases in order. */
function place(files: [name: string, age: number, good?: 'good'][]): void {
  for (const [name, age, good] of files) {
    const path = join(folder, name)
    // The other files are exactly 1 MiB of text, so that sizes come out as whole megabytes, but
    // they are no databases.
    if (good) copyFileSync(store.db.name, path)
    else writeFileSync(path, 'x'.repeat(1024 * 1024))
    // Age is told by the modification time. A negative age puts the file in the future.
    const time = new Date(Date.now() - age * DAY)
    utimesSync(path, time, time)
  }
}

/** Where there are no more than these, a clean-up deletes none. */
const lastSeven = Array.from({ length: 7 }, (_, index): [string, number] => [
  `A_daily_0.${index}.db`,
  index / 10,
])

test('a clean-up on request deletes by age, then by number, and only automatic backups', async () => {
  updateConfig(store.db, { ...config, maxBackups: 9 })
  place([
    ...lastSeven,
    ['A_daily_1.db', 1],
    ['A_weekly_2.sql', 2],
    ['A_auto_3.db', 3],
    ['A_daily_31.db', 31],
    ['A_manual_40.db', 40],
    ['A_恢复前备份_50.db', 50],
    ['A_daily_60.txt', 60],
  ])
  // Of the 14 files the `.txt` one is not counted. `A_auto_3.db` is in the total but in none of
  // the three counts by type, and the copy made before a restore counts as manual.
  expect(channels['autoBackup:getStats']().data).toMatchObject({
    totalCount: 13,
    totalSize: '13.00',
    dailyCount: 9,
    weeklyCount: 1,
    manualCount: 2,
    latestBackup: { fileName: 'A_daily_0.0.db', size: '1.00' },
  })
  // Eleven of the files are automatic backups. The limit of 30 days takes `A_daily_31.db`, which
  // leaves ten, and the limit of 9 then takes the oldest of those, `A_auto_3.db`.
  expect(await channels['autoBackup:cleanup']()).toEqual({
    success: true,
    deletedCount: 2,
    deletedSize: '2.00',
  })
  expect(readdirSync(folder).sort()).toEqual(
    [
      ...lastSeven.map(([name]) => name),
      'A_daily_1.db',
      'A_daily_60.txt',
      'A_manual_40.db',
      'A_weekly_2.sql',
      'A_恢复前备份_50.db',
    ].sort(),
  )
})

test('a limit that is no number deletes nothing, and the other one still holds', async () => {
  place([...lastSeven, ['A_daily_8.db', 8], ['A_daily_31.db', 31]])
  updateConfig(store.db, { ...config, retentionDays: null, maxBackups: Number.NaN })
  expect(await channels['autoBackup:cleanup']()).toMatchObject({ deletedCount: 0 })
  updateConfig(store.db, { ...config, maxBackups: null })
  expect(await channels['autoBackup:cleanup']()).toMatchObject({ deletedCount: 1 })
  // Zero is a number, unlike null and NaN, so all eight files that are left go, the newest seven
  // included.
  updateConfig(store.db, { ...config, retentionDays: null, maxBackups: 0 })
  expect(await channels['autoBackup:cleanup']()).toMatchObject({ deletedCount: 8 })
})

test('by themselves the limits leave no more than they say', () => {
  place([
    ['A_daily_1.db', 1],
    ['A_daily_2.db', 2],
    ['A_weekly_31.db', 31],
    ['A_manual_40.db', 40],
  ])
  // Called directly, the limits delete even where there are fewer than seven backups. Only the
  // weekly one is past its age here.
  expect(cleanupOldBackups()).toMatchObject({ deletedCount: 1, deletedSize: '1.00' })
  // Two automatic backups are left and one may stay, so the older goes. The manual one is neither
  // counted nor deleted.
  expect(cleanupOldBackups(30, 1)).toMatchObject({ deletedCount: 1 })
  expect(readdirSync(folder)).toEqual(['A_daily_1.db', 'A_manual_40.db'])
})

test('a clean-up leaves the last seven backups that are in order, also under a wrong clock', async () => {
  updateConfig(store.db, { ...config, maxBackups: 1 })
  // These eight are 31 to 38 days old, so the limit of 30 days alone would take them all.
  const good = Array.from({ length: 8 }, (_, index) => `A_daily_${index + 31}.db`)
  place([
    ['A_daily_ahead.db', -1000],
    ['A_daily_1.db', 1],
    ['A_daily_30.db', 30],
    ...good.map((name, index): [string, number, 'good'] => [name, index + 31, 'good']),
  ])
  writeFileSync(join(folder, 'A_daily_0.db'), '')
  initAutoBackup(store.db)
  // The start does not wait for its clean-up, so the test polls until the eighth good copy, the
  // oldest, is gone.
  await vi.waitFor(() => expect(existsSync(join(folder, good[7]))).toBe(false), 30_000)
  expect(readdirSync(folder).sort()).toEqual(['A_daily_0.db', ...good.slice(0, 7)])
})

test('a run that was due while the PC was off is made up for at the next start, once', async () => {
  updateConfig(store.db, { ...config, weeklyEnabled: true, weeklyDay: 6 })
  const startOn = async (day: number) => {
    vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 0, day, 10) })
    const before = readdirSync(folder)
    await makeUpOverdueRuns()
    const made = readdirSync(folder).filter((name) => !before.includes(name))
    // The file system stamps new files with the real time, while the module compares them with the
    // faked one.
    for (const name of made) utimesSync(join(folder, name), new Date(), new Date())
    return made.map((name) => /daily|weekly/.exec(name)![0]).sort()
  }
  // The 10th is a Saturday.
  expect(await startOn(8)).toEqual(['daily', 'weekly'])
  // The daily backup made at 10:00 is newer than the last due time, 02:00 on the same day.
  expect(await startOn(8)).toEqual([])
  expect(await startOn(9)).toEqual(['daily'])
  // The weekly run of Saturday the 10th at 04:00 has been missed, and the newest weekly backup is
  // from the 8th.
  expect(await startOn(12)).toEqual(['daily', 'weekly'])
  // A file dated in the future must not pass for the newest backup, or no daily run would be made
  // up for until that date.
  place([['A_daily_ahead.db', -1000]])
  expect(await startOn(13)).toEqual(['daily'])
})

test('a run that failed is told until a backup succeeds, and its copy stays but counts as none', async () => {
  updateConfig(store.db, config)
  // Moves the write-ahead log into the main file, so that the bytes read next are the whole
  // database.
  store.db.exec('PRAGMA wal_checkpoint(TRUNCATE)')
  const sound = readFileSync(store.db.name)
  const latestBackup = () => channels['autoBackup:getStats']().data?.latestBackup
  expect(latestBackup()).toBeNull()
  // The manual backup has to come first. It leaves the daily run overdue, so the second round can
  // fail again; a daily backup made in the first round would leave nothing to make up for.
  for (const backUp of [channels['backup:create'], makeUpOverdueRuns]) {
    const before = latestBackup()
    // `Buffer.from` copies the bytes, which keeps `sound` whole for the repair below.
    writeFileSync(store.db.name, Buffer.from(sound).fill(7, 500_000, 600_000))
    await makeUpOverdueRuns()
    expect(channels['autoBackup:getFailure']()).toMatch(/自动备份失败/)
    expect(latestBackup()).toEqual(before)
    // There is still just one in the second round, so damaged copies do not pile up.
    expect(readdirSync(folder).filter((name) => name.endsWith('.damaged'))).toHaveLength(1)
    writeFileSync(store.db.name, sound)
    await backUp()
    expect(channels['autoBackup:getFailure']()).toBeUndefined()
  }
})

test('the daily run makes a backup, and goes by the settings of that moment afterwards', async () => {
  store.db.exec("UPDATE settings SET value = 'A/B:店' WHERE key = 'store_name'")
  // `setInterval` stays real, so the daily clean-up timer is not in the timer counts below.
  vi.useFakeTimers({ toFake: ['Date', 'setTimeout', 'clearTimeout'], now: new Date(2026, 0, 7, 1) })
  updateConfig(store.db, config)
  const made = () => readdirSync(folder).filter((name) => name.endsWith('.db'))
  vi.advanceTimersByTime(HOUR)
  // The next timer is set only when the run and its clean-up are over, so a count of 1 means that
  // the run has ended.
  await vi.waitUntil(() => vi.getTimerCount() === 1, 5000)
  expect(made()).toEqual([expect.stringMatching(/^A_B_店_v[\d.]+_daily_20260107_020000_\d+\.db$/)])
  vi.advanceTimersByTime(DAY - HOUR)
  // It is 23 hours after the run, and the timer for the next one is still waiting.
  expect(vi.getTimerCount()).toBe(1)
  updateConfig(store.db, { ...config, enabled: false })
  expect(vi.getTimerCount()).toBe(0)
})
