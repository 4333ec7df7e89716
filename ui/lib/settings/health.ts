/*
 * Judges figures about the running system and gives a verdict with a message for each; small
 * helpers beside it make sizes, user agents and refresh rates presentable. The caller gathers the
 * figures, and the size of the database arrives already formatted as text. Only the connection can
 * yield an error, the other checks at most warn.
 */
import { formatFileSize } from '@/common/fileSize'
import { DAY_MS } from '@/common/time'

/** "1.5 KB" and "1 GB": without the zeros at the end. */
export const formatByteSize = (bytes: number): string =>
  formatFileSize(bytes).replace(/^[\d.]+/, (number) => String(Number(number)))

/**
 * Searched from the top, so the bare `Windows` must stay last: each mark above it contains that
 * word and would never be reached.
 */
const windowsVersions = [
  ['Windows NT 10.0', 'Windows 10/11'],
  ['Windows NT 6.3', 'Windows 8.1'],
  ['Windows NT 6.2', 'Windows 8'],
  ['Windows NT 6.1', 'Windows 7'],
  ['Windows', 'Windows'],
]

export const osVersionOf = (userAgent: string): string =>
  windowsVersions.find(([mark]) => userAgent.includes(mark))?.[1] ?? ''

const usualRates = [60, 75, 90, 120, 144, 165, 240]

/**
 * The strict `<` keeps the lower rate on a tie: 105 is 15 away from both 90 and 120 and gives 90.
 */
export const nearestRefreshRate = (rate: number): number =>
  usualRates.reduce((best, each) => (Math.abs(each - rate) < Math.abs(best - rate) ? each : best))

interface HealthFigures {
  connected: boolean
  databaseSize: string
  /** Percent. */
  memoryUsage: number
  /** As the data tab stores it: `2026/1/5 08:03:07`. */
  lastBackup: string
  logCount: number
  dishes: number
}

export interface Verdict {
  name: string
  status: 'success' | 'warning' | 'error'
  message: string
}

const verdict = (name: string, warning: string | false, fine: string): Verdict => ({
  name,
  status: warning ? 'warning' : 'success',
  message: warning || fine,
})

export function checkHealth(figures: HealthFigures, now = Date.now()): Verdict[] {
  const { connected, databaseSize: size, memoryUsage, lastBackup, logCount, dishes } = figures
  // Rounded down to whole days. A date that cannot be parsed gives NaN, for which `days > 7` is
  // false, so it draws no warning.
  const days = Math.floor((now - Date.parse(lastBackup)) / DAY_MS)
  return [
    {
      name: '数据库连接',
      status: connected ? 'success' : 'error',
      message: connected ? '数据库连接正常' : '数据库连接失败',
    },
    verdict(
      '数据库大小',
      size.includes('GB') && Number.parseFloat(size) > 1 && `数据库较大 (${size})，建议定期清理`,
      `数据库大小正常 (${size})`,
    ),
    verdict(
      '内存使用',
      memoryUsage > 80 && `内存使用率较高 (${memoryUsage}%)，建议关闭其他程序`,
      `内存使用正常 (${memoryUsage}%)`,
    ),
    verdict(
      '数据备份',
      lastBackup
        ? days > 7 && `已超过 ${days} 天未备份，建议及时备份`
        : '从未进行过数据备份，建议立即备份',
      `最近备份于 ${lastBackup}`,
    ),
    verdict(
      '日志记录',
      logCount > 100_000 && `日志数量较多 (${logCount} 条)，建议清理旧日志`,
      `日志数量正常 (${logCount} 条)`,
    ),
    verdict('菜品配置', dishes === 0 && '尚未配置菜品，请先添加菜品', `已配置 ${dishes} 个菜品`),
  ]
}
