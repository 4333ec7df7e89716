import { expect, test } from 'vitest'
import { csvText } from './csv'

test('cells keep their text, and none is run as a formula', () => {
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
