import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import {
  clearImageDataURLCache,
  compressImageForUpload,
  deleteStoredImage,
  loadImageDataURL,
  loadImageDataURLs,
  loadImageInTurn,
  selectComboImage,
  selectTableIcon,
} from './images'

// Paths such as `a.png` come back in several tests; an entry left in the cache would swallow a
// call that the next test counts.
afterEach(() => {
  clearImageDataURLCache()
  vi.unstubAllGlobals()
})

const MiB = 1024 * 1024

/** A file of any size without its bytes; what is read of it is its type. */
const picked = (type: string, size: number) => ({ type, size }) as File

/** Decodes every picture at the given size, and writes down how it is drawn. */
function stubPictures(width: number, height: number) {
  const painted: string[] = []
  vi.stubGlobal(
    'FileReader',
    class {
      result = ''
      onload?: () => void
      readAsDataURL({ type }: File) {
        this.result = `read as ${type}`
        // Answers after `readAsDataURL` has returned, as a real reader does.
        queueMicrotask(() => this.onload?.())
      }
    },
  )
  vi.stubGlobal(
    'Image',
    class {
      naturalWidth = width
      naturalHeight = height
      decode = async () => {
        // A width of 0 marks a picture that cannot be decoded.
        if (!width) throw new Error('EncodingError')
      }
    },
  )
  const canvas = {
    width: 0,
    height: 0,
    getContext: () => ({
      fillRect: () => painted.push('background'),
      drawImage: () => painted.push('picture'),
    }),
    // Reads the canvas size at the time of the call, so the text shows the rounded size and the
    // type that was asked for.
    toDataURL: (type: string) => `${canvas.width} × ${canvas.height} ${type}`,
  }
  vi.stubGlobal('document', { createElement: () => canvas })
  return painted
}

// 3000 × 2000 shrinks by 1024 / 3000, and 2000 becomes 682.67, rounded to 683. The PNG of 3 MiB is
// within 1024 pixels but over 2 MiB, so it is redrawn at its own size. The JPEG of exactly 2 MiB
// and 1024 pixels is left alone, because both limits are inclusive. GIFs are passed on whatever
// their dimensions.
test.each([
  ['image/jpeg', 1.5 * MiB, 3000, 2000, '1024 × 683 image/jpeg'],
  ['image/png', 3 * MiB, 800, 600, '800 × 600 image/png'],
  ['image/jpeg', 2 * MiB, 1024, 1024, 'read as image/jpeg'],
  ['image/webp', 1 * MiB, 600, 2048, '300 × 1024 image/jpeg'],
  ['image/bmp', 1 * MiB, 600, 600, 'read as image/bmp'],
  ['image/gif', 4 * MiB, 3000, 3000, 'read as image/gif'],
])('%s of %d bytes, %d × %d, is saved as "%s"', async (type, size, width, height, saved) => {
  stubPictures(width, height)
  expect(await compressImageForUpload(picked(type, size))).toBe(saved)
})

// At 2000 pixels both pictures have to be redrawn; only the WebP, which turns into a JPEG, gets a
// background first.
test('what was transparent becomes white in a JPEG and stays transparent in a PNG', async () => {
  const painted = stubPictures(2000, 2000)
  await compressImageForUpload(picked('image/webp', MiB))
  await compressImageForUpload(picked('image/png', MiB))
  expect(painted).toEqual(['background', 'picture', 'picture'])
})

// Only the PNG gets as far as decoding, where the size of 0 makes it fail. The PDF is refused by
// its type before it is read, and the GIF by its bytes before an `Image` is made.
test.each([
  ['application/pdf', 1, '只能上传图片文件'],
  ['image/gif', 6 * MiB, 'GIF 图片不支持压缩，大小不能超过 5MB'],
  ['image/png', 1, '图片解析失败'],
])('%s of %d bytes is refused with "%s"', async (type, size, reason) => {
  stubPictures(0, 0)
  await expect(compressImageForUpload(picked(type, size))).rejects.toThrow(reason)
})

test.each([selectComboImage, selectTableIcon])('%o answers as the host does', async (select) => {
  const reply = { success: true, relativePath: 'photo.jpg' }
  vi.stubGlobal('window', { mensaro: { image: { select: async () => reply } } })
  expect(await select()).toBe(reply)
})

describe('stored pictures', () => {
  const readAsDataURL = vi.fn()
  const remove = vi.fn()

  beforeEach(() => {
    readAsDataURL.mockReset()
    readAsDataURL.mockImplementation(async (path: string) =>
      path === 'gone.png' ? { success: false } : { success: true, dataURL: `data of ${path}` },
    )
    vi.stubGlobal('window', { mensaro: { image: { readAsDataURL, delete: remove } } })
  })

  test('are asked for once, missing ones too, until their entry is cleared', async () => {
    const batch = ['a.png', '', null, 'gone.png', 'a.png']
    expect(await loadImageDataURLs(batch)).toEqual(new Map([['a.png', 'data of a.png']]))
    expect(await loadImageDataURL('gone.png')).toBeNull()
    // One read for `a.png` and one for `gone.png`: the empty entries and the duplicate are dropped
    // first, and the answer that a file is missing is kept as null.
    expect(readAsDataURL).toHaveBeenCalledTimes(2)

    clearImageDataURLCache('a.png')
    await loadImageDataURLs(batch)
    // Only `a.png` is read again; `gone.png` is still known to be missing.
    expect(readAsDataURL).toHaveBeenCalledTimes(3)
  })

  test('are asked for again when the call itself failed', async () => {
    vi.spyOn(console, 'error').mockReturnValueOnce()
    // A rejected call says nothing about the file, so unlike `success: false` it leaves no entry
    // in the cache.
    readAsDataURL.mockRejectedValueOnce(new Error('closed'))
    expect(await loadImageDataURL('a.png')).toBeNull()
    expect(await loadImageDataURL('a.png')).toBe('data of a.png')
  })

  test('are loaded a few at a time, and not at all once they are out of sight', async () => {
    let inSight = true
    readAsDataURL.mockImplementation(async () => {
      // Puts off the change of `inSight` until each of the three lanes has started its first
      // picture.
      await Promise.resolve()
      inSight = false
      return { success: true, dataURL: 'data' }
    })
    const paths = Array.from({ length: 50 }, (_, n) => `${n}.png`)
    await Promise.all(paths.map((path) => loadImageInTurn(path, () => inSight)))
    // One read per lane; the other 47 find `inSight` false when their turn comes and end as
    // undefined.
    expect(readAsDataURL).toHaveBeenCalledTimes(3)
  })

  test('are let go, the oldest first, when they fill too much memory', async () => {
    // The cache keeps at most 64 Mi characters, so two of these fit and a third makes 90 Mi.
    // Reading `c` therefore drops `a`, the second `b` comes from the cache, and the last `a` is
    // read again.
    readAsDataURL.mockResolvedValue({ success: true, dataURL: 'x'.repeat(30 * MiB) })
    for (const path of ['a', 'b', 'c', 'b', 'a']) await loadImageDataURL(path)
    expect(readAsDataURL.mock.calls.flat()).toEqual(['a', 'b', 'c', 'a'])
  })

  test('cannot be deleted without a path', async () => {
    expect(await deleteStoredImage('')).toEqual({ success: false, error: '路径不能为空' })
    expect(remove).not.toHaveBeenCalled()
  })
})
