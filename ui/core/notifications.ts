/*
 * Writes notices to the `notifications` table and counts the unread ones. A refused write or a
 * failed count is told on the console, and the caller gets false or 0 instead of a reason.
 */
import { messageOf } from '@/common/error'
import { localNow } from '@/common/time'
import { countUnreadNotices } from '@/ui/lib/notifications'
import { insertInto } from '@/ui/lib/sql'
import { dbQuery, dbRun } from './database'

/** Leaves a notice for everybody; answers whether it was written. */
export async function createNotification(notice: {
  type: 'system' | 'birthday' | 'member' | 'order'
  title: string
  content: string
  extraData?: Record<string, unknown> | null
}): Promise<boolean> {
  // `extraData` is taken out because it is stored as JSON under `extra_data`; the other fields are
  // passed on under their own names.
  const { extraData, ...row } = notice
  const { sql, params } = insertInto('notifications', {
    ...row,
    extra_data: extraData ? JSON.stringify(extraData) : null,
    is_read: 0,
    created_at: localNow(),
  })
  const reply = await dbRun(sql, params)
  if (!reply.success) console.error('创建通知失败:', reply.error)
  return reply.success
}

/** 0 also when the notices cannot be counted. */
export async function getUnreadNotificationCount(): Promise<number> {
  try {
    return await countUnreadNotices(dbQuery)
  } catch (error) {
    console.error('获取未读通知数量失败:', messageOf(error))
    return 0
  }
}
