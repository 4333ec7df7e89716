import { match } from 'pinyin-pro'

/** Keeps the records whose field holds the keyword as text, as pinyin or as pinyin initials. */
export function searchByPinyin<T>(records: T[], keyword: string, field: keyof T): T[] {
  const wanted = keyword.trim().toLowerCase()
  if (!wanted) return records
  return records.filter((record) => {
    const text = String(record[field] ?? '').toLowerCase()
    return text.includes(wanted) || match(text, wanted, { continuous: true, v: true }) !== null
  })
}
