import type { ImageCategory } from '@/common/imageCategory'
import {
  copyImageToCategory,
  deleteImage,
  getAbsolutePath,
  readImageAsDataURL,
  saveDataURLImage,
  selectAndSaveImage,
} from '@/host/services/images/imageManager'
import { cleanTempImagesAsync, getStorageInfoAsync } from '@/host/services/images/upkeep'
import { answer, answerData, answerDone } from './answer'

const success = true as const

export const imageHandlers = {
  'image:select': (category?: ImageCategory, options?: { title?: string }) =>
    answer('选择图片失败', async () => {
      const image = await selectAndSaveImage(category, options?.title)
      return image ? { success, ...image } : { success: false as const, canceled: true as const }
    }),
  'image:saveDataURL': (category: ImageCategory, dataURL: string, prefix?: string) =>
    answer('保存 dataURL 图片失败', () => ({
      success,
      ...saveDataURLImage(category, dataURL, prefix),
    })),
  'image:delete': (relativePath: string) =>
    answerDone('删除图片失败', () => deleteImage(relativePath)),
  'image:getPath': (relativePath: string) =>
    answer('获取图片路径失败', () => ({ success, path: getAbsolutePath(relativePath) })),
  'image:copy': (sourcePath: string, category?: ImageCategory) =>
    answer('复制图片失败', () => ({ success, ...copyImageToCategory(sourcePath, category) })),
  'image:cleanTemp': (daysToKeep?: number) =>
    answer('清理临时文件失败', async () => ({
      success,
      deletedCount: await cleanTempImagesAsync(daysToKeep),
    })),
  'image:getStorageInfo': () => answerData('获取存储信息失败', getStorageInfoAsync),
  'image:readAsDataURL': (relativePath: string) =>
    answer('读取图片失败', () => {
      const dataURL = readImageAsDataURL(relativePath)
      return dataURL ? { success, dataURL } : { success: false as const, error: '文件不存在' }
    }),
}
