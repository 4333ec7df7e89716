import { expect, test } from 'vitest'
import { searchSettings, splitAtMatches } from './search'

test.each([
  ['门店', ['门店名称', '联系电话', '门店地址', '营业时间', '门店状态']],
  ['数据', ['数据备份', '数据恢复', '自动备份', '日志保留']],
  [' 税率', []],
  [' ', []],
])('"%s" finds %j', (text, titles) => {
  expect(searchSettings(text).map(({ title }) => title)).toEqual(titles)
})

test('what was typed is marked literally', () => {
  expect(splitAtMatches('a.(B) axb', '.(b')).toEqual(['a', '.(B', ') axb'])
})
