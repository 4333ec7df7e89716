/*
 * Checks the health verdicts and the small formatters beside them. The cases start from figures
 * that sit on or just inside the limits and draw no complaint, then change one or two of them, so
 * a limit that moves by a step shows up.
 */
import { expect, test } from 'vitest'
import { checkHealth, formatByteSize, nearestRefreshRate } from './health'

const sound = {
  connected: true,
  databaseSize: '1 GB',
  memoryUsage: 80,
  lastBackup: '2026/1/2 08:03:07',
  logCount: 100_000,
  dishes: 1,
}

test.each([
  [{}, []],
  [{ databaseSize: '999.5 MB', lastBackup: '上周' }, []],
  [{ connected: false }, ['数据库连接失败']],
  [{ databaseSize: '1.01 GB' }, ['数据库较大 (1.01 GB)，建议定期清理']],
  [{ memoryUsage: 81 }, ['内存使用率较高 (81%)，建议关闭其他程序']],
  [{ lastBackup: '2026/1/2 08:00:00' }, ['已超过 8 天未备份，建议及时备份']],
  [
    { lastBackup: '', dishes: 0 },
    ['从未进行过数据备份，建议立即备份', '尚未配置菜品，请先添加菜品'],
  ],
  [{ logCount: 100_001 }, ['日志数量较多 (100001 条)，建议清理旧日志']],
])('%j', (change, complaints) => {
  // The sound backup is 187 seconds short of eight days old, which rounds down to 7 and passes;
  // one from 08:00:00 is exactly 8 days old.
  const verdicts = checkHealth({ ...sound, ...change }, +new Date(2026, 0, 10, 8))
  expect(
    verdicts.filter(({ status }) => status !== 'success').map(({ message }) => message),
  ).toEqual(complaints)
})

test('sizes lose only the zeros after the point, and rates snap to the lower on a tie', () => {
  expect([0, 100, 1536, 1024 ** 3].map(formatByteSize)).toEqual(['0 B', '100 B', '1.5 KB', '1 GB'])
  expect([59, 100, 105, 200].map(nearestRefreshRate)).toEqual([60, 90, 90, 165])
})
