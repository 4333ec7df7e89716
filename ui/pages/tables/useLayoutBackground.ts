import { reactive } from 'vue'
import { localNow } from '@/common/time'
import { act } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { loadImageDataURL, removeUnusedImages, selectLayoutBackground } from '@/ui/core/images'
import { readSettings, text } from '@/ui/lib/settings/fields'
import { dropSetting, storeSetting } from '@/ui/lib/settings/storeSetting'
import { logged } from './tableActions'

const key = 'table_layout_background'

const readPath = async () => (await readSettings(dbQuery, { [key]: text() }))[key]

const storePath = (path: string) =>
  storeSetting(key, path, { type: 'string', description: '桌台布局背景图路径' }, localNow())

/** The picture of the room, one for the map and the editor. Each has its own `word` for it. */
export function useLayoutBackground() {
  const background = reactive({
    image: null as string | null,
    uploadLayoutBackground,
    clearLayoutBackground,
  })

  async function show() {
    try {
      background.image = await loadImageDataURL(await readPath())
    } catch (error) {
      console.error('加载背景图片失败:', error)
    }
  }

  async function uploadLayoutBackground(word: string, failure: string): Promise<void> {
    let path = ''
    const done = await act({
      right: 'table_layout',
      async write() {
        const picked = await selectLayoutBackground()
        if (picked.success) return storePath((path = picked.relativePath))
        if ('error' in picked) throw new Error(picked.error)
        return false
      },
      failure,
      success: `${word}上传成功`,
      log: logged('设置背景', '上传了桌台布局背景图片'),
      reload: show,
    })
    if (!done) await removeUnusedImages([path])
  }

  async function clearLayoutBackground(word: string, question: string): Promise<void> {
    let path: string | undefined
    await act({
      right: 'table_layout',
      question: { text: question },
      async write() {
        path = await readPath()
        return [dropSetting(key)]
      },
      failure: `清除${word}失败：`,
      success: `${word}已清除`,
      log: logged('清除背景', '清除了桌台布局背景图片'),
      reload: show,
    })
    await removeUnusedImages([path])
  }

  void show()
  return background
}

export type LayoutBackground = ReturnType<typeof useLayoutBackground>
