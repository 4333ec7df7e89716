/*
 * Checks how the addresses of an update are listed and shortened for display.
 */
import { expect, test } from 'vitest'
import { downloadLinks, shorten } from './updates'

test('an update offers its main address first, then the others in whatever form they come', () => {
  const update = {
    version: '2.1.0',
    file_url: 'https://a/main',
    download_urls: ['https://b', { url: 'https://c' }, { download_url: 'https://d' }, {}],
  }
  expect(downloadLinks(update).map(({ name, address }) => `${name} ${address}`)).toEqual([
    '主链接 https://a/main',
    '备用1 https://b',
    '备用2 https://c',
    '备用3 https://d',
    '备用4 ',
  ])
  // The main link is listed even when the update names no address at all.
  expect(downloadLinks({ version: '2.1.0' })).toHaveLength(1)
})

test('only an address of more than 50 characters is cut', () => {
  expect(shorten('x'.repeat(50))).toBe('x'.repeat(50))
  // 47 characters and three dots make 50 again, the longest text that stays whole.
  expect(shorten('x'.repeat(51))).toBe(`${'x'.repeat(47)}...`)
})
