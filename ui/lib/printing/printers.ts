import type { Id } from '@/common/id'
import type { PrinterRow } from '@/common/printerConfig'
import { insertInto, updateRows, type SqlExpression, type SqlRow } from '@/ui/lib/sql'

export interface StoredPrinter extends PrinterRow {
  type: string | null
  connection_config: string | null
  escpos_config: string | null
  created_at: string
}

export const printersSql = 'SELECT * FROM printers ORDER BY created_at DESC, id DESC'

export const purposes = { cashier: '收银打印机', kitchen: '厨房打印机', label: '标签打印机' }
export type Purpose = keyof typeof purposes

export const purposeLabels: Record<string, string | undefined> = {
  ...purposes,
  thermal: '热敏打印机（旧）',
  normal: '普通打印机（旧）',
}

const connectionLabels: Record<string, string | undefined> = {
  usb: 'USB',
  serial: '串口',
  wifi: 'WIFI',
  ethernet: '网络',
  network: '网络',
  bluetooth: '蓝牙',
  parallel: '并口',
  system: '系统打印机',
}

export const connectionTypeLabel = (type: string): string => connectionLabels[type] ?? type

/** Pages reach a printer through the system, by its name there, and every label is a page. */
export const printsPages = (mode: string | null, purpose: string | null): boolean =>
  mode === 'html' || purpose === 'label'

/** The system's printers take no ESC/POS commands. */
export const systemProblem = (connection: string): string | undefined =>
  connection === 'system' ? '系统打印机只能用HTML打印，请更改打印方式或连接方式' : undefined

/** A cloud printer's row keeps a connection that nothing uses. */
export const connectionOf = ({ print_mode, connection_type }: StoredPrinter): string =>
  print_mode === 'cloud' ? '云打印' : (connectionLabels[connection_type ?? ''] ?? 'USB')

/** The one way to write `escpos_config`, which may hold a cloud service's secrets. */
export const protectedConfig = (config: object | null, stored = 'NULL'): SqlExpression => ({
  sql: `protect_cloud_config(COALESCE(?, ${stored}))`,
  params: [config && JSON.stringify(config)],
})

export const insertPrinter = (row: SqlRow, config: object | null, now: string) =>
  insertInto('printers', {
    ...row,
    escpos_config: protectedConfig(config),
    status: 1,
    created_at: now,
  })

export const DETACHED_AT_ONCE = 1000

/** Left to the foreign key, years of history would lose their printer in one long statement. */
export const detachHistory = (id: Id) =>
  updateRows(
    'print_history',
    { printer_id: null },
    {
      sql: 'id IN (SELECT id FROM print_history WHERE printer_id = ? LIMIT ?)',
      params: [id, DETACHED_AT_ONCE],
    },
  )
