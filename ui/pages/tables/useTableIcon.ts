import { messageOf } from '@/common/error'
import { fail, succeed } from '@/ui/core/actions'
import { deleteStoredImage, selectTableIcon } from '@/ui/core/images'
import type { TableFields } from '@/ui/lib/tables/tableSetup'

/** Keeps the image store free of icons that no table shows, and never loses one that a table does. */
export function useTableIcon(fields: TableFields) {
  /** Uploaded since the form opened, and not saved. */
  let uploaded: string | null = null

  const discard = (path: string | null | undefined) => void deleteStoredImage(path).catch(() => {})

  function replace(path: string | null) {
    discard(uploaded)
    fields.custom_icon = uploaded = path
  }

  async function pick() {
    const picked = await selectTableIcon().catch((error) => ({
      success: false as const,
      error: messageOf(error),
    }))
    if (picked.success) {
      replace(picked.relativePath)
      succeed('图标上传成功')
    } else if ('error' in picked) {
      fail('图标上传失败：', picked.error)
    }
  }

  function savedOver(stored: string | null | undefined) {
    uploaded = null
    if (stored !== fields.custom_icon) discard(stored)
  }

  function close() {
    discard(uploaded)
    uploaded = null
  }

  return { pick, remove: () => replace(null), savedOver, close }
}
