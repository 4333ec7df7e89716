import { get } from '.'

/** Undefined without its row, null for a row without a value. */
export const readSetting = (key: string): string | null | undefined =>
  get<{ value: string | null }>('SELECT value FROM settings WHERE key = ?', [key])?.value
