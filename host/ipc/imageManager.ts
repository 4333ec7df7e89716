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
  'image:select': selectAndSaveImage,
  'image:saveDataURL': saveDataURLImage,
  'image:delete': deleteImage,
  'image:getPath': (relativePath: string) =>
    answer('获取图片路径失败', () => ({ success, path: getAbsolutePath(relativePath) })),
  'image:copy': copyImageToCategory,
  'image:cleanTemp': cleanTempImagesAsync,
  'image:getStorageInfo': getStorageInfoAsync,
  'image:readAsDataURL': (relativePath: string) =>
    answer('读取图片失败', () => {
      const dataURL = readImageAsDataURL(relativePath)
      return dataURL ? { success, dataURL } : { success: false as const, error: '文件不存在' }
    }),
}
