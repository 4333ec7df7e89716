/*
 * Pins how `parsePaperSizeInMicrons` reads names, stored JSON and records whose unit must be
 * inferred from their numbers.
 */
import { expect, test } from 'vitest'
import { parsePaperSizeInMicrons, type PageSize } from './printer-utils'

// The last two rows differ by size alone: 58 × 200 passes as millimetres, while 302 × 1200 is
// pixels, 302 × 264.5833 = 79,904.2, rounded up to 79,905.
test.each<[PageSize | undefined, number, number]>([
  [undefined, 80_000, 300_000],
  ['58mm', 58_000, 300_000],
  ['76mm', 76_000, 300_000],
  ['61mm', 80_000, 300_000],
  ['30x40MM', 30_000, 40_000],
  ['37.3X25mm', 37_300, 25_000],
  ['A4', 210_000, 297_000],
  ['{"size":"custom","width":120,"height":2500}', 120_000, 2_500_000],
  ['{broken', 80_000, 300_000],
  [{ width: 80, height: 297, unit: 'mm' }, 80_000, 297_000],
  [{ width: 0, unit: 'mm' }, 80_000, 300_000],
  [{ width: 80_000 }, 80_000, 300_000],
  [{ height: 200_000 }, 80_000, 200_000],
  [{ width: 58, height: 200 }, 58_000, 200_000],
  [{ width: 302, height: 1200 }, 79_905, 317_500],
])('the paper of %o is %i × %i', (pageSize, width, height) => {
  expect(parsePaperSizeInMicrons(pageSize)).toEqual({ width, height })
})
