const minute = 60_000
const hour = 60 * minute
const day = 24 * hour

/** How long ago a moment was, or its date when that is more than a day. */
export function relativeTime(time: string, now = new Date()): string {
  const then = new Date(time)
  const past = now.getTime() - then.getTime()
  if (Number.isNaN(past)) return ''
  if (past < minute) return '刚刚'
  if (past < hour) return `${Math.floor(past / minute)}分钟前`
  if (past < day) return `${Math.floor(past / hour)}小时前`
  const minutes = String(then.getMinutes()).padStart(2, '0')
  return `${then.getMonth() + 1}-${then.getDate()} ${then.getHours()}:${minutes}`
}
