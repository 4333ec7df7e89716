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
import { answer } from './answer'

const success = true as const

export const imageHandlers = {
  'image:select': (category?: ImageCategory, options?: { title?: string }) =>
    answer('选择图片失败', () => selectAndSaveImage(category, options)),
  'image:saveDataURL': (category: ImageCategory, dataURL: string, prefix?: string) =>
    answer('保存 dataURL 图片失败', () => saveDataURLImage(category, dataURL, prefix)),
  'image:delete': (relativePath: string) => answer('删除图片失败', () => deleteImage(relativePath)),
  'image:getPath': (relativePath: string) =>
    answer('获取图片路径失败', () => ({ success, path: getAbsolutePath(relativePath) })),
  'image:copy': (sourcePath: string, category?: ImageCategory) =>
    answer('复制图片失败', () => copyImageToCategory(sourcePath, category)),
  'image:cleanTemp': (daysToKeep?: number) =>
    answer('清理临时文件失败', () => cleanTempImagesAsync(daysToKeep)),
  'image:getStorageInfo': () => answer('获取存储信息失败', getStorageInfoAsync),
  'image:readAsDataURL': (relativePath: string) =>
    answer('读取图片失败', () => {
      const dataURL = readImageAsDataURL(relativePath)
      return dataURL ? { success, dataURL } : { success: false as const, error: '文件不存在' }
    }),
}
