/*
 * Searches four fixed dish names by keyword and compares the hits, their order included.
 */
import { expect, test } from 'vitest'
import { searchByPinyin } from './pinyin'

const dishes = ['宫保鸡丁', '重庆小面', '绿茶', 'Cola 可乐'].map((name) => ({ name }))
const found = (keyword: string) => searchByPinyin(dishes, keyword, 'name').map((d) => d.name)

// `gd` finds nothing because the initials g, b, j, d must match without a gap.
test.each([
  ['', ['宫保鸡丁', '重庆小面', '绿茶', 'Cola 可乐']],
  ['鸡', ['宫保鸡丁']],
  ['GBJD', ['宫保鸡丁']],
  ['jiding', ['宫保鸡丁']],
  ['gd', []],
  ['chongqing', ['重庆小面']],
  ['lvcha', ['绿茶']],
  ['cola', ['Cola 可乐']],
])('keyword %j', (keyword, names) => {
  expect(found(keyword)).toEqual(names)
})
