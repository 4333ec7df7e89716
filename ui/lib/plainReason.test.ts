/*
 * Checks how raw error texts turn into wording for staff, and that the kind of broken key can
 * still be told from that wording.
 */
import { expect, test } from 'vitest'
import { brokenKey, plainReason } from './plainReason'

test.each([
  ['database is locked', '数据库正忙，请稍后重试'],
  ['UNIQUE constraint failed: dish_tags.name', '已有相同的记录（名称）'],
  [
    '打开打印机失败: connect ECONNREFUSED 192.168.1.50:9100',
    '连接不上打印机（192.168.1.50:9100），请检查电源和网络',
  ],
  ['打开打印机失败: 连接打印机 超时 (5000ms)', '打印机没有响应，请检查电源、纸张和连接'],
  ['连接失败: getaddrinfo ENOTFOUND 192.168.1', '连接失败: 找不到地址 192.168.1，请检查地址和网络'],
  ['会员余额不足，扣款失败', '会员余额不足，扣款失败'],
])('%s', (reason, words) => expect(plainReason(reason)).toBe(words))

test.each([
  ['UNIQUE constraint failed: members.phone', 'unique'],
  ['UNIQUE constraint failed: orders.order_no', 'unique'],
  ['FOREIGN KEY constraint failed', 'foreign'],
  ['database is locked', null],
])('%s is recognised before and after it is reworded', (reason, kind) => {
  // brokenKey rewords its input itself, so the second call runs the patterns over finished
  // wording, which must still give the same kind.
  expect([brokenKey(reason), brokenKey(plainReason(reason))]).toEqual([kind, kind])
})
