import { readRecord } from '@/common/json'
import { isProtected } from '@/common/protectedText'
import { protectText, unprotectText } from '@/shell/protect'

const secretKeys = ['feie_ukey', 'xp_ukey', 'yly_client_secret', 'yly_msign']

/**
 * The SQL function `protect_cloud_config`: the JSON of a cloud printer's configuration with its
 * secrets protected. Pages write that JSON into `printers` by SQL, where it must not stand in the
 * clear.
 */
export function protectCloudConfig(json: unknown): string | null {
  if (typeof json !== 'string') return null
  const config = readRecord(json)
  const open = secretKeys.filter((key) => config[key] && !isProtected(String(config[key])))
  if (open.length === 0) return json
  for (const key of open) config[key] = protectText(String(config[key]))
  return JSON.stringify(config)
}

/** Whether a text, such as a printer's configuration, may hold one of the secrets. */
export const mayHoldSecret = (text: string): boolean => secretKeys.some((key) => text.includes(key))

/** A credential in plain text; one that this user cannot decrypt counts as missing. */
export const revealSecret = (stored: unknown): string => unprotectText(String(stored ?? '')) ?? ''
