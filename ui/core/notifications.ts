import { localNow } from '@/common/time'
import { dbGet, dbRun } from './database'

/** Leaves a notice for everybody; answers whether it was written. */
export async function createNotification(notice: {
  type: 'system' | 'birthday' | 'member' | 'order'
  title: string
  content: string
  extraData?: Record<string, unknown> | null
}): Promise<boolean> {
  const reply = await dbRun(
    `INSERT INTO notifications (type, title, content, extra_data, is_read, created_at)
     VALUES (?, ?, ?, ?, 0, ?)`,
    [
      notice.type,
      notice.title,
      notice.content,
      notice.extraData ? JSON.stringify(notice.extraData) : null,
      localNow(),
    ],
  )
  if (!reply.success) console.error('创建通知失败:', reply.error)
  return reply.success
}

/** 0 also when the notices cannot be counted. */
export async function getUnreadNotificationCount(): Promise<number> {
  const reply = await dbGet<{ count: number }>(
    'SELECT COUNT(*) AS count FROM notifications WHERE is_read = 0',
  )
  if (!reply.success) console.error('获取未读通知数量失败:', reply.error)
  return reply.data?.count ?? 0
}
