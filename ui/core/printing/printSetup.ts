import type { Id } from '@/common/id'
import { dbGet, dbQuery } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import {
  defaultCaption,
  getBuiltInTemplateData,
  type PrintTemplate,
} from '@/ui/lib/printing/documents'

const log = createLogger('Print')

export interface Printer {
  id: Id
  name: string
  type: string
  status: number
  device_name?: string | null
  print_mode?: 'html' | 'escpos' | 'cloud' | null
  paper_size?: string | null
  created_at?: string
}

type PrinterRole = 'cashier' | 'kitchen' | 'label'

const printerSettings: Record<PrinterRole, string> = {
  cashier: 'default_receipt_printer',
  kitchen: 'default_kitchen_printer',
  label: 'default_label_printer',
}

async function setting(key: string): Promise<string | null | undefined> {
  const reply = await dbGet<{ value: string | null }>('SELECT value FROM settings WHERE key = ?', [
    key,
  ])
  return reply.success ? reply.data?.value : undefined
}

export const getStoreName = async () => (await setting('store_name')) ?? '我的餐厅'

export const getCustomerNoLabel = async () => (await setting('customer_no_label')) || defaultCaption

export async function getPrintCopies(): Promise<number> {
  const copies = Number.parseInt((await setting('print_copies')) ?? '', 10)
  return Number.isNaN(copies) ? 1 : Math.min(5, Math.max(1, copies))
}

export async function getDefaultTemplate(type: 'receipt' | 'kitchen'): Promise<PrintTemplate>
export async function getDefaultTemplate(type: 'label'): Promise<PrintTemplate | null>
export async function getDefaultTemplate(
  type: PrintTemplate['type'] = 'receipt',
): Promise<PrintTemplate | null> {
  const stored = await dbGet<PrintTemplate>(
    'SELECT * FROM print_templates WHERE type = ? AND is_default = 1 LIMIT 1',
    [type],
  )
  if (stored.success && stored.data) return stored.data
  if (type === 'label') return null
  return {
    name: type === 'kitchen' ? '默认厨房单' : '默认收银小票',
    type,
    template_data: JSON.stringify(getBuiltInTemplateData(type)),
  }
}

/** The printer that the settings name for a role, while it is in use. */
export async function defaultPrinter(role: PrinterRole): Promise<Printer | undefined> {
  const id = await setting(printerSettings[role])
  if (!id) return undefined
  const reply = await dbGet<Printer>(
    'SELECT * FROM printers WHERE id = CAST(? AS INTEGER) AND status = 1',
    [id],
  )
  return reply.success ? reply.data : undefined
}

export async function getActivePrinter(role?: PrinterRole): Promise<Printer | null> {
  const chosen = role && (await defaultPrinter(role))
  if (chosen) return chosen
  const reply = await dbQuery<Printer>(
    'SELECT * FROM printers WHERE status = 1 ORDER BY created_at DESC',
  )
  const printers = reply.success ? reply.data : []
  const found =
    (role && printers.find(({ type }) => type === role)) ||
    (role === 'cashier' && printers.find(({ type }) => ['thermal', 'normal'].includes(type))) ||
    (role && printers.find(({ type }) => type !== 'kitchen')) ||
    printers[0] ||
    null
  log.debug('[打印机查找]', role, found?.name)
  return found
}
