import { expect, test } from 'vitest'
import { plainReason } from './plainReason'

test.each([
  ['database is locked', '数据库正忙，请稍后重试'],
  [
    '打开打印机失败: connect ECONNREFUSED 192.168.1.50:9100',
    '连接不上打印机（192.168.1.50:9100），请检查电源和网络',
  ],
  ['会员余额不足，扣款失败', '会员余额不足，扣款失败'],
])('%s', (reason, words) => expect(plainReason(reason)).toBe(words))
