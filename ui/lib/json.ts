import { parseJson } from '@/common/json'

/** Stored records indented for reading; any other text as it is. */
export function indentJson(text: string): string {
  const value = parseJson(text)
  return typeof value === 'object' && value !== null ? JSON.stringify(value, null, 2) : text
}
