import { formatLocalDateTime } from '@/common/time'
import type { Connection } from '@/host/db/connection'

/* Which file of the image store stands for which address of the cloud. */

/** An address that has failed this often is not fetched again. */
export const MAX_FAIL = 5

export const mapGet = (db: Connection, url: string) =>
  db
    .prepare('SELECT local_path, fail_count FROM cloud_image_map WHERE url = ?')
    .get<{ local_path: string; fail_count: number }>(url)

/** The pictures that were fetched once, whether or not their files are still there. */
export const mapStored = (db: Connection) =>
  db
    .prepare("SELECT url, local_path FROM cloud_image_map WHERE local_path NOT LIKE 'failed:%'")
    .all<{ url: string; local_path: string }>()

export function mapUpsert(db: Connection, url: string, localPath: string, source: string): void {
  db.prepare(
    `INSERT INTO cloud_image_map (url, local_path, source_table, downloaded_at) VALUES (?, ?, ?, ?)
     ON CONFLICT (url) DO UPDATE
     SET local_path = excluded.local_path, fail_count = 0, downloaded_at = excluded.downloaded_at`,
  ).run(url, localPath, source, formatLocalDateTime(new Date()))
}

/** Only the server's own answer can make an address dead; an outage passes. */
export function mapFail(db: Connection, url: string, source: string, answered: boolean): void {
  db.prepare(
    `INSERT INTO cloud_image_map (url, local_path, source_table, fail_count) VALUES (?, ?, ?, 1)
     ON CONFLICT (url) DO UPDATE SET fail_count = fail_count + 1 WHERE fail_count < ?`,
  ).run(url, `failed:${url}`, source, answered ? MAX_FAIL : MAX_FAIL - 1)
}

/** The address from which this picture was fetched; null for one of the store's own. */
export function restoreUploadImage(db: Connection, localPath: unknown): string | null {
  if (typeof localPath !== 'string' || !localPath) return null
  const sql = 'SELECT url FROM cloud_image_map WHERE local_path = ?'
  return db.prepare(sql).get<{ url: string }>(localPath)?.url ?? null
}
