/*
 * Checks which pictures are accepted, by size and by first bytes. The blobs all claim to be PNGs,
 * so a GIF can be refused only for its content.
 */
import { expect, test } from 'vitest'
import { qrPictureProblem } from './qrPicture'

const png = [0x89, 0x50, 0x4e, 0x47]

test.each([
  ['the largest PNG', png, 2_097_152, undefined],
  ['one byte more', png, 2_097_153, '收款码图片不能超过 2MB'],
  ['a JPEG', [0xff, 0xd8, 0xff, 0xe0], 100, undefined],
  ['a GIF', [0x47, 0x49, 0x46, 0x38], 100, '收款码仅支持 PNG/JPG 图片'],
  ['an empty file', [], 0, '收款码仅支持 PNG/JPG 图片'],
])('%s that calls itself a PNG', async (_name, start, size, problem) => {
  const bytes = new Uint8Array(size)
  bytes.set(start)
  expect(await qrPictureProblem(new Blob([bytes], { type: 'image/png' }))).toBe(problem)
})
