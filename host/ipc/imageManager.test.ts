import * as fs from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { initImageDirs } from '@/host/services/images/imageManager'
import { migrateDishDetailImages } from '@/host/services/images/upkeep'
import { openTestStore } from '@/testing/database'
import { answerDialogs } from '@/testing/dialogs'
import { imageHandlers as image } from './imageManager'

vi.mock('node:fs', { spy: true })

const png = Buffer.from('89504e470d0a1a0a', 'hex')
const dataURL = (type: string, bytes: Buffer) => `data:${type};base64,${bytes.toString('base64')}`
const inline = dataURL('image/png', png)

let store: ReturnType<typeof openTestStore>
const inData = (...path: string[]) => join(store.dataDir, ...path)
const filesOf = (category: string) => fs.readdirSync(inData('images', category))

beforeEach(() => {
  for (const level of ['log', 'info', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
  store = openTestStore()
  initImageDirs()
})
afterEach(() => store.remove())

function pick(name: string, content: Buffer | string) {
  fs.writeFileSync(inData(name), content)
  answerDialogs(inData(name))
  return image['image:select']('combo')
}

test('a picked file is stored under a name of its own, read back and deleted', async () => {
  const reply = await pick('午餐.JPG', png)
  if (!reply.success) throw new Error('not stored')
  expect(reply).toMatchObject({ originalName: '午餐.JPG', category: 'combo' })
  expect(reply.relativePath).toMatch(/^combo.\d{13}_[0-9a-f]{8}\.JPG$/)
  expect(await image['image:readAsDataURL'](reply.relativePath)).toEqual({
    success: true,
    dataURL: dataURL('image/jpeg', png),
  })
  expect(await image['image:delete'](reply.relativePath)).toEqual({ success: true })
  expect(await image['image:delete'](reply.relativePath)).toMatchObject({ error: '文件不存在' })

  answerDialogs(null)
  expect(await image['image:select']('combo')).toEqual({ success: false, canceled: true })
})

test.each([
  ['a.png', 'plain text', '文件内容不是有效图片（扩展名与内容不符）'],
  ['a', png, '不支持的图片格式：(无扩展名)，仅支持 jpg/png/gif/webp/bmp'],
  ['b.png', '', '所选文件为空'],
  ['c.png', 'x'.repeat(10 * 1024 * 1024 + 1), '图片过大（10.0MB），最大允许 10MB'],
])('the picked file %s is refused', async (name, content, error) => {
  expect(await pick(name, content)).toEqual({ success: false, error })
  expect(filesOf('combo')).toEqual([])
})

test.each([
  ['无效的图片分类: ../database', '../database', inline, undefined],
  ['无效的文件名前缀: a.b', 'dishes', inline, 'a.b'],
  ['无效的图片数据', 'dishes', 'dishes/a.png', undefined],
  ['无效的图片数据格式', 'dishes', dataURL('image/svg+xml', png), undefined],
  ['不支持的图片类型: image/tiff', 'dishes', dataURL('image/tiff', png), undefined],
  ['图片大小不能超过 5MB', 'dishes', `data:image/png;base64,${'A'.repeat(6_990_507)}`, undefined],
  ['图片数据为空', 'dishes', 'data:image/png;base64,=', undefined],
  ['图片内容与声明类型不符（非有效图片）', 'dishes', 'data:image/png;base64,AAAA', undefined],
])('a data URL is refused with %s', async (error, category, value, prefix) => {
  const reply = await image['image:saveDataURL'](category as 'dishes', value, prefix)
  expect(reply).toEqual({ success: false, error })
  expect(filesOf('dishes')).toEqual([])
})

test('a full disk is named, and leaves no half of a file', async () => {
  vi.mocked(fs.writeFileSync).mockImplementationOnce((path) => {
    fs.closeSync(fs.openSync(path as string, 'w'))
    throw Object.assign(new Error('ENOSPC'), { code: 'ENOSPC' })
  })
  expect(await image['image:saveDataURL']('dishes', inline)).toEqual({
    success: false,
    error: '磁盘空间不足，图片未保存',
  })
  expect(filesOf('dishes')).toEqual([])
})

test('nothing outside the store is touched, and no folder is deleted', async () => {
  fs.mkdirSync(inData('images-old'))
  fs.writeFileSync(inData('images-old', 'a.png'), png)
  for (const path of ['../images-old/a.png', 'dishes/../../database/mensaro.db']) {
    expect(await image['image:getPath'](path)).toEqual({ success: true, path: null })
    expect(await image['image:readAsDataURL'](path)).toMatchObject({ error: '文件不存在' })
    expect(await image['image:delete'](path)).toMatchObject({ error: '无效的文件路径' })
  }
  for (const path of [inData('images-old', 'a.png'), 'dishes', '.'])
    expect(await image['image:delete'](path)).toMatchObject({ success: false })
  expect(fs.existsSync(inData('images-old', 'a.png'))).toBe(true)
  expect(filesOf('dishes')).toEqual([])
})

test('the clean-up takes only old temporary files', async () => {
  const old = new Date(Date.now() - 8 * 24 * 3600 * 1000)
  for (const path of ['temp/old.png', 'temp/new.png', 'dishes/old.png']) {
    fs.writeFileSync(inData('images', path), Buffer.alloc(768))
    if (path.includes('old')) fs.utimesSync(inData('images', path), old, old)
  }
  fs.rmdirSync(inData('images', 'layout'))
  expect(await image['image:cleanTemp']()).toEqual({ success: true, deletedCount: 1 })
  expect(await image['image:getStorageInfo']()).toMatchObject({
    data: {
      categories: { temp: { fileCount: 1 }, layout: { fileCount: 0, sizeFormatted: '0 B' } },
      totalFiles: 2,
      totalSizeFormatted: '1.50 KB',
    },
  })
})

test('the start moves inline pictures into files and keeps what it cannot store', () => {
  const broken = 'data:image/png;base64,AAAA'
  const insert = store.db.prepare(
    "INSERT INTO dishes (id, name, price, detail_images) VALUES (?, '面', 1, ?)",
  )
  insert.run(5, '["data:image/')
  insert.run('9007199254740993', JSON.stringify(['dishes/a.png', broken, inline]))
  migrateDishDetailImages(store.db)
  migrateDishDetailImages(store.db)
  expect(filesOf('dishes')).toHaveLength(1)
  expect(store.db.prepare('SELECT detail_images FROM dishes WHERE id > 0').all()).toEqual([
    { detail_images: '["data:image/' },
    {
      detail_images: JSON.stringify(['dishes/a.png', broken, join('dishes', filesOf('dishes')[0])]),
    },
  ])
})
