import type { QueryRows } from '@/common/sql'
import { readRows } from './read'

/** Earlier versions kept the picture itself where a path stands now. */
export const isInlineImage = (image: string): boolean => image.startsWith('data:')

/** Those of the stored pictures that no row names. */
export async function unusedImages(
  query: QueryRows,
  images: (string | null | undefined)[],
): Promise<string[]> {
  const paths = [...new Set(images)].filter((path) => path && !isInlineImage(path)) as string[]
  if (!paths.length) return []
  const rows = await readRows<{ image: string | null }>(
    query,
    `SELECT image FROM dishes
     UNION ALL SELECT detail_images FROM dishes
     UNION ALL SELECT image FROM combo_packages
     UNION ALL SELECT custom_icon FROM tables
     UNION ALL SELECT value FROM settings WHERE key = 'table_layout_background'`,
  )
  const named = rows.map(({ image }) => image).join('\n')
  // By the file's name, since one file is written with either slash, and escaped inside JSON.
  return paths.filter((path) => !named.includes(path.replace(/.*[\\/]/, '')))
}
