import { expect, test } from 'vitest'
import { mainWindowBounds } from './main'

test.each([
  [1920, 1040, { x: 260, y: 70, width: 1400, height: 900 }],
  [1280, 680, { x: 50, y: 50, width: 1200, height: 700 }],
])('the main window on a work area of %i × %i', (width, height, bounds) => {
  expect(mainWindowBounds({ width, height })).toEqual(bounds)
})
