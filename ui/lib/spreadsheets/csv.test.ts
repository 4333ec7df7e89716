/*
 * Pins the exact text of both CSV writers, with the byte-order mark, quoting and line ends
 * included.
 */
import { expect, test } from 'vitest'
import { csvText, leanCsvText } from './csv'

test('cells keep their text, and none is run as a formula', () => {
  // "-2+3" gets an apostrophe because more than digits and dots follow its minus; "-12.50" stays a
  // plain amount.
  const cells = [
    '说 "好"',
    'a,b\nc',
    '=1+1',
    '+cmd|x',
    '@SUM(A1)',
    '-2+3',
    '-',
    '-12.50',
    -3,
    0,
    null,
  ]
  expect(csvText([cells, ['007']])).toBe(
    `\uFEFF"说 ""好""","a,b\nc","'=1+1","'+cmd|x","'@SUM(A1)","'-2+3","-","-12.50","-3","0",""\r\n"007"\r\n`,
  )
})

test('writes the lean form with few quotes and no last line feed, and no formula either', () => {
  const rows = [
    ['a,b', '说"好"', '上\n下'],
    ['=1+1', null, -30],
  ]
  expect(leanCsvText(rows)).toBe(`\uFEFF"a,b","说""好""","上\n下"\n'=1+1,,-30`)
})
