const two = (n: number) => String(n).padStart(2, '0')

/** Local wall-clock text `YYYY-MM-DD`. */
export const formatLocalDate = (date: Date): string =>
  `${String(date.getFullYear()).padStart(4, '0')}-${two(date.getMonth() + 1)}-${two(date.getDate())}`

/** Local wall-clock text `YYYY-MM-DD HH:mm:ss`, the form that datetime columns hold. */
export const formatLocalDateTime = (date: Date): string =>
  `${formatLocalDate(date)} ${two(date.getHours())}:${two(date.getMinutes())}:${two(date.getSeconds())}`

export const getTodayLocalDate = (): string => formatLocalDate(new Date())
