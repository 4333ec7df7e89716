/**
 * Keeps the cloud printing services in one table that says which settings each needs and how to
 * obtain them. readCloudConfig flattens stored settings into one record with the fields of all
 * services, and cloudProblem checks just the fields of the chosen one. Since both work from the
 * table, a field added there is read and required without further code.
 */
interface CloudField {
  /**
   * The name of the setting in the stored record too. All services share one flat record, so keys
   * must differ between them, as feie_user and xp_user do.
   */
  key: string
  label: string
  placeholder: string
  secret?: true
  /** Asked for by the service's forms, and used by no request. */
  idle?: true
  hint?: string
}

interface CloudService {
  name: string
  recommended: boolean
  fields: CloudField[]
  site: { name: string; address: string }
  /** What follows the registration at the service's site. */
  steps: string[]
}

/**
 * The undefined in the type makes callers check a lookup, because the name of the service comes
 * from stored settings.
 */
export const cloudServices: Record<string, CloudService | undefined> = {
  feie: {
    name: '飞鹅云打印',
    recommended: true,
    fields: [
      { key: 'feie_user', label: 'USER（用户编号）', placeholder: '请输入飞鹅用户编号' },
      {
        key: 'feie_ukey',
        label: 'UKEY（用户密钥）',
        placeholder: '请输入飞鹅用户密钥',
        secret: true,
      },
      {
        key: 'feie_sn',
        label: 'SN（打印机编号）',
        placeholder: '请输入打印机SN号',
        hint: '提示：SN号通常打印在打印机底部标签上',
      },
    ],
    site: { name: '飞鹅云官网', address: 'https://www.feieyun.com' },
    steps: ['2. 登录后在"用户中心"查看 USER 和 UKEY', '3. 在"打印机管理"添加打印机获取 SN'],
  },
  yilianyun: {
    name: '易联云打印',
    recommended: true,
    fields: [
      { key: 'yly_client_id', label: 'CLIENT_ID（应用ID）', placeholder: '请输入应用ID' },
      {
        key: 'yly_client_secret',
        label: 'CLIENT_SECRET（应用密钥）',
        placeholder: '请输入应用密钥',
        secret: true,
      },
      { key: 'yly_machine_code', label: 'MACHINE_CODE（终端号）', placeholder: '请输入终端号' },
      {
        key: 'yly_msign',
        label: 'MSIGN（终端密钥）',
        placeholder: '请输入终端密钥',
        secret: true,
        idle: true,
      },
    ],
    site: { name: '易联云官网', address: 'https://www.yilianyun.net' },
    steps: [
      '2. 创建应用获取 CLIENT_ID 和 CLIENT_SECRET',
      '3. 添加打印机获取 MACHINE_CODE 和 MSIGN',
    ],
  },
  xprinter: {
    name: '芯烨云打印',
    recommended: false,
    fields: [
      { key: 'xp_user', label: 'USER（用户编号）', placeholder: '请输入用户编号' },
      { key: 'xp_ukey', label: 'UKEY（用户密钥）', placeholder: '请输入用户密钥', secret: true },
      { key: 'xp_sn', label: 'SN（打印机编号）', placeholder: '请输入打印机SN号' },
    ],
    site: { name: '芯烨开放平台', address: 'https://www.xpyun.net' },
    steps: ['2. 获取 USER 和 UKEY', '3. 添加打印机获取 SN'],
  },
}

/** `service` and the fields of every service, so that trying another one loses nothing. */
export type CloudConfig = Record<string, string>

/**
 * With nothing stored, the service is 'feie' and each field is ''. Falsy values such as null or 0
 * become '' too, and keys that no service lists are dropped.
 */
export function readCloudConfig(stored: Record<string, unknown> = {}): CloudConfig {
  const fields = Object.values(cloudServices).flatMap((service) => service!.fields)
  return {
    service: String(stored.service || 'feie'),
    ...Object.fromEntries(fields.map(({ key }) => [key, String(stored[key] || '')])),
  }
}

/**
 * Gives the message to show, or undefined when the chosen service is complete. Idle fields count
 * as well, so yilianyun without yly_msign is incomplete.
 */
export function cloudProblem(config: CloudConfig): string | undefined {
  const service = cloudServices[config.service]
  if (!service) return '请选择云打印服务'
  if (service.fields.some(({ key }) => !config[key])) return `请填写完整的${service.name}配置`
}
