/** The time of day that was typed, as "HH:mm"; null for none, undefined for what is no time. */
export function readTypedTime(typed: string): string | null | undefined {
  const text = typed.trim()
  if (!text) return null
  const [, hour, minute] = /^(\d{1,2})[:：]?(\d{2})$/.exec(text) ?? []
  return Number(hour) < 24 && Number(minute) < 60 ? `${hour.padStart(2, '0')}:${minute}` : undefined
}
