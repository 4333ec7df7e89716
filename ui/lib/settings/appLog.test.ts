/*
 * Runs one small log through the line parser and the filter; both tests share the parsed `lines`.
 */
import { expect, test } from 'vitest'
import { filterLogLines, logLines } from './appLog'

const lines = logLines(
  [
    '[ERROR t] 打印失败 Timeout',
    '',
    '  [WARN t] a(b  ',
    '[LOG t] [收银打印] 开始',
    '备份成功',
    '',
  ].join('\n'),
)

test('lines keep their numbers, and the first style that applies', () => {
  expect(lines.map(({ number, style }) => [number, style])).toEqual([
    [1, 'danger'],
    [3, 'warning'],
    [4, 'printing'],
    [5, 'success'],
  ])
})

test.each([
  ['', '', [1, 3, 4, 5]],
  ['WARN', '', [3]],
  ['PRINT', '', [1, 4]],
  ['', 'warn|timeout', [1, 3]],
  ['PRINT', 'warn|timeout', [1]],
  ['', 'A(', [3]],
])('level "%s" and search "%s" keep %j', (level, search, numbers) => {
  expect(filterLogLines(lines, level, search).map(({ number }) => number)).toEqual(numbers)
})
