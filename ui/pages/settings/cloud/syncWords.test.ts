/*
 * Checks that reasonText joins reason and cause, with mark and name in front.
 */
import { expect, test } from 'vitest'
import { reasonText } from './syncWords'

test.each([
  [{ reason: '数据冲突', cause: '用户名已存在' }, '数据冲突：用户名已存在'],
  [{ reason: '云端已删除', name: '米饭' }, '[待人工处理] 「米饭」云端已删除'],
])('%j is told with its row and its cause', (failure, text) =>
  expect(reasonText(failure)).toBe(text),
)
