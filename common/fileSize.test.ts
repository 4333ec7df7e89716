/*
 * Pins the texts around the borders of the units: 1023 bytes still count in B, and sizes past GB
 * stay in GB.
 */
import { expect, test } from 'vitest'
import { formatFileSize } from './fileSize'

test.each([
  [0, '0 B'],
  [1023, '1023.00 B'],
  [1024, '1.00 KB'],
  [1536, '1.50 KB'],
  [50 * 1024 ** 2, '50.00 MB'],
  [1024 ** 3, '1.00 GB'],
  [2 * 1024 ** 4, '2048.00 GB'],
])('%i bytes are %s', (bytes, text) => {
  expect(formatFileSize(bytes)).toBe(text)
})
