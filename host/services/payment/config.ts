import { isProtected } from '@/common/protectedText'
import { get, run } from '@/host/db'
import { revealSecret } from '@/host/utils/cloudSecrets'
import { protectText } from '@/shell/protect'
import { sendRequest, type RelayAccount } from './relay'

export const SECRET_MASK = '••••••••'

interface GatewayConfig extends RelayAccount {
  enabled: boolean
}

interface Merchant extends Record<string, unknown> {
  wechatConfigured?: boolean
  alipayConfigured?: boolean
}

const storedRow = () =>
  get<RelayAccount & { enabled: number }>(
    `SELECT server_url AS serverUrl, merchant_no AS merchantNo, api_key AS apiKey,
            api_secret AS apiSecret, enabled
     FROM payment_gateway_config WHERE id = 1`,
  )

const storedSecret = () => storedRow()?.apiSecret ?? ''

/** What pages may see of the configuration. */
export function getConfig(): GatewayConfig | null {
  const row = storedRow()
  if (!row) return null
  const apiSecret = revealSecret(row.apiSecret) && SECRET_MASK
  return { ...row, apiSecret, enabled: row.enabled === 1 }
}

/** The account that signs requests, with its plain secret; none while the gateway is off. */
export function enabledAccount(): RelayAccount | undefined {
  const row = storedRow()
  return row?.enabled === 1 ? { ...row, apiSecret: revealSecret(row.apiSecret) } : undefined
}

/** What was typed into the field, where the mask's dots may stay around it; null if they stand alone. */
const typedSecret = (given: string) => (/^•+$/.test(given) ? null : given.replaceAll('•', ''))

function secretToStore(given: string): string {
  const typed = typedSecret(given)
  if (typed !== null) return protectText(typed)
  const stored = storedSecret()
  return isProtected(stored) ? stored : protectText(stored)
}

export function saveConfig({ serverUrl, merchantNo, apiKey, apiSecret, enabled }: GatewayConfig) {
  run(
    `INSERT INTO payment_gateway_config (id, server_url, merchant_no, api_key, api_secret, enabled)
     VALUES (1, ?, ?, ?, ?, ?)
     ON CONFLICT (id) DO UPDATE SET
       server_url = excluded.server_url, merchant_no = excluded.merchant_no,
       api_key = excluded.api_key, api_secret = excluded.api_secret, enabled = excluded.enabled,
       updated_at = CURRENT_TIMESTAMP`,
    [serverUrl, merchantNo, apiKey, secretToStore(apiSecret), enabled ? 1 : 0],
  )
  return { success: true as const }
}

/** Tries what the settings form holds, saved or not, switched on or not. */
export async function testConnection(form: RelayAccount) {
  const apiSecret = typedSecret(form.apiSecret) ?? revealSecret(storedSecret())
  const reply = await sendRequest<Merchant>({ ...form, apiSecret }, 'GET', '/merchant/info')
  if (!reply.success) return { success: false as const, message: reply.message || '连接失败' }
  const merchant = reply.data
  const channels = {
    wechat: merchant?.wechatConfigured === true,
    alipay: merchant?.alipayConfigured === true,
  }
  return { success: true as const, merchant, channels }
}
