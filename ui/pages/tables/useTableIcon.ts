import { messageOf } from '@/common/error'
import { ImageCategory } from '@/common/imageCategory'
import { fail, succeed } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'
import { removeUnusedImages, scalePicked, selectTableIcon } from '@/ui/core/images'
import type { TableFields } from '@/ui/lib/tables/tableSetup'

/** Keeps the image store free of icons that no table shows, and never loses one that a table does. */
export function useTableIcon(fields: TableFields) {
  /** Those that the form has shown since it opened; the stored rows decide which of them stay. */
  const shown: (string | null)[] = []

  function replace(path: string | null) {
    shown.push(fields.custom_icon, path)
    fields.custom_icon = path
  }

  const [pick, picking] = useBusy(async () => {
    const picked = await selectTableIcon()
      .then((reply) => scalePicked(ImageCategory.TABLE, reply))
      .catch((error) => ({ success: false as const, error: messageOf(error) }))
    if (picked.success) {
      replace(picked.relativePath)
      succeed('图标上传成功')
    } else if ('error' in picked) {
      fail('图标上传失败：', picked.error)
    }
  })

  return {
    pick,
    picking,
    remove: () => replace(null),
    close: () => removeUnusedImages(shown.splice(0)),
  }
}
