export const DAY_MS = 86_400_000

const two = (n: number) => String(n).padStart(2, '0')

/** Local wall-clock text `YYYY-MM-DD`. */
export const formatLocalDate = (date: Date): string =>
  `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}`

/** Local wall-clock text `YYYY-MM-DD HH:mm:ss`, the form that datetime columns hold. */
export const formatLocalDateTime = (date: Date): string =>
  `${formatLocalDate(date)} ${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`

/** The form printed on tickets, `2026/1/5 08:03:09`; the locale's formatter can say 24:00:00. */
export const formatSlashDateTime = (date: Date): string =>
  `${date.getFullYear()}/${date.getMonth() + 1}/${date.getDate()} ${formatLocalDateTime(date).slice(11)}`

export const localNow = (): string => formatLocalDateTime(new Date())

export const getTodayLocalDate = (): string => formatLocalDate(new Date())

/** Sunday is day 0. */
export const weekdayNames = ['周日', '周一', '周二', '周三', '周四', '周五', '周六']
