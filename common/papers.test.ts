/*
 * Checks the sides and columns that `paperOf` finds for names, custom papers and label sizes.
 */
import { expect, test } from 'vitest'
import { paperOf, storedPaper } from './papers'

// Unknown names and a bare 'custom' fall back to the 80 mm roll. A custom width that is listed
// takes the listed columns, so 76 gives 32 and not 44; others are computed, as (70 - 10) / 1.5 =
// 40.
test.each([
  [undefined, 80, 300, 48],
  ['58mm', 58, 300, 32],
  ['76mm', 76, 300, 32],
  ['61mm', 80, 300, 48],
  ['custom', 80, 300, 48],
  [storedPaper('custom', 58, 200), 58, 200, 32],
  [storedPaper('custom', 76, 200), 76, 200, 32],
  [storedPaper('custom', 80, 200), 80, 200, 48],
  [storedPaper('custom', 70, 200), 70, 200, 40],
  [storedPaper('custom', 112, 200), 112, 200, 68],
  ['37.5x25mm', 37.5, 25, 18],
])('paper %s is %f × %i mm and has %i columns', (size, width, height, columns) => {
  expect(paperOf(size)).toEqual({ width, height, columns })
})
