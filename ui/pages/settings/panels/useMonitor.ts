/*
 * Gathers figures on the machine and the store, and judges them on request. Both sets are loaded
 * at once on set-up; the machine's are then read again every 30 seconds, the store's when
 * loadDataStats is called. The health check reads whatever the two reactive records hold at that
 * moment and adds a fresh test of the connection.
 */
import { onScopeDispose, reactive, shallowRef } from 'vue'
import { getTodayLocalDate } from '@/common/time'
import { dbGet, dbQuery } from '@/ui/core/database'
import { granted } from '@/ui/core/granted'
import { readRow } from '@/ui/lib/read'
import { queryRevenueSummary } from '@/ui/lib/reports/revenue'
import { readSettings } from '@/ui/lib/settings/fields'
import {
  checkHealth,
  formatByteSize,
  nearestRefreshRate,
  type Verdict,
} from '@/ui/lib/settings/health'
import { backupKeys } from '@/ui/lib/settings/keys'
import { useAttempt } from '@/ui/pages/settings/attempt'
import { lastBackupTime } from '@/ui/pages/settings/data/lastBackup'

const FRAMES = 30

/** A hidden window draws no frames; it counts as 60 Hz. */
const detectRefreshRate = () =>
  new Promise<number>((resolve) => {
    const start = performance.now()
    let frames = 0
    // Thirty frames in 500 ms give 30 × 1000 / 500 = 60, which is then matched to the nearest
    // known rate.
    const count = (time: number) => {
      if (++frames < FRAMES) requestAnimationFrame(count)
      else resolve(nearestRefreshRate(Math.round((FRAMES * 1000) / (time - start))))
    }
    requestAnimationFrame(count)
    // The last argument is what resolve receives. A promise settles once, so whichever comes first
    // counts; if thirty frames take longer than a second, the answer is 60 as well.
    setTimeout(resolve, 1000, 60)
  })

type WithHeap = { memory?: { usedJSHeapSize: number; jsHeapSizeLimit: number } }

/**
 * The name goes into the SQL as it stands, so pass fixed table names. COUNT answers with a row
 * even for an empty table.
 */
const countRows = async (table: string) =>
  (await readRow<{ count: number }>(dbQuery, `SELECT COUNT(*) AS count FROM ${table}`))!.count

/** The machine's and the store's figures. One that can't be read stays as it was, untold. */
export function useMonitor() {
  const system = reactive({
    resolution: '',
    refreshRate: '',
    totalMemory: '',
    freeMemory: '',
    memoryUsage: 0,
  })

  async function loadSystemInfo() {
    // Not every browser offers this. It describes the page's JavaScript heap, with its limit as
    // the total: 25 MB used of 100 MB gives 75 MB free and 25%.
    const { memory } = performance as WithHeap
    if (memory) {
      const { usedJSHeapSize: used, jsHeapSizeLimit: limit } = memory
      system.totalMemory = formatByteSize(limit)
      system.freeMemory = formatByteSize(limit - used)
      system.memoryUsage = Math.round((used / limit) * 100)
    }
    system.resolution = `${screen.width} x ${screen.height}`
    // Takes up to a second, so the resolution is set before it.
    system.refreshRate = `${await detectRefreshRate()} Hz`
  }

  const data = reactive({
    databaseSize: '0 MB',
    orders: 0,
    members: 0,
    dishes: 0,
    todayOrders: 0,
    todayRevenue: 0,
    lastBackup: '',
    logCount: 0,
  })

  async function loadDataStats() {
    try {
      // The reads run in order under one try. If the revenue fails, the size and row counts above
      // are already new, while the last backup and log count keep their old values.
      data.databaseSize = formatByteSize(granted(await window.mensaro.db.getInfo()).data.size)
      for (const table of ['orders', 'members', 'dishes'] as const)
        data[table] = await countRows(table)
      const today = getTodayLocalDate()
      // Today is both ends of the range, which makes it a single day.
      const { orderCount, netAmount } = await queryRevenueSummary(dbQuery, [today, today])
      data.todayOrders = orderCount
      data.todayRevenue = netAmount
      const { latestBackup } = granted(await window.mensaro.autoBackup.getStats()).data
      const { last_backup_time } = await readSettings(dbQuery, backupKeys)
      data.lastBackup = lastBackupTime(latestBackup?.time, last_backup_time)
      data.logCount = await countRows('operation_logs')
    } catch (error) {
      console.error('获取数据库信息失败:', error)
    }
  }

  const verdicts = shallowRef<Verdict[]>([])
  const healthCheck = useAttempt('健康检查失败：', async () => {
    // A failed query is a finding here, not an end to the check: it is passed on as connected.
    const { success: connected } = await dbGet('SELECT 1')
    verdicts.value = checkHealth({ ...system, ...data, connected })
  })

  void loadSystemInfo()
  void loadDataStats()
  const timer = setInterval(loadSystemInfo, 30_000)
  // Without this the interval would go on measuring after the page has gone.
  onScopeDispose(() => clearInterval(timer))

  return { system, data, verdicts, loadSystemInfo, loadDataStats, healthCheck }
}
