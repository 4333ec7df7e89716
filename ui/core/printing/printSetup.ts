/*
 * Answers what a slip needs before it prints: settings, template and printer. Settings are read
 * one at a time through slipSetting, which falls back to defaults when the read fails.
 * getActivePrinter first asks defaultPrinter for the one chosen in the settings and otherwise
 * searches the printers in use. Templates fall back to built-in ones, except for labels, where
 * null tells the caller that there is nothing to print.
 */
import type { Id } from '@/common/id'
import { dbGet, dbQuery } from '@/ui/core/database'
import { createLogger } from '@/ui/core/log'
import {
  defaultCaption,
  getBuiltInTemplateData,
  type PrintTemplate,
} from '@/ui/lib/printing/documents'
import { printKeys } from '@/ui/lib/printing/printSettings'
import { pick, readSettings, text, valuesOf } from '@/ui/lib/settings/fields'

const log = createLogger('Print')

export interface Printer {
  id: Id
  name: string
  type: string
  status: number
  device_name?: string | null
  print_mode?: 'html' | 'escpos' | 'cloud' | null
  paper_size?: string | null
  dpi?: number | null
  created_at?: string
}

const printerSettings = {
  cashier: 'default_receipt_printer',
  kitchen: 'default_kitchen_printer',
  label: 'default_label_printer',
} as const
type PrinterRole = keyof typeof printerSettings

/**
 * slipSetting accepts only these keys, so a new slip setting has to be added here first.
 */
const slipKeys = { ...printKeys, store_name: text(), customer_no_label: text(defaultCaption) }

/** A name that the owner has emptied stays empty. */
const missing = { store_name: '我的餐厅' }

/** A slip is printed also when its settings can't be read, then with the defaults. */
async function slipSetting<Key extends keyof typeof slipKeys>(key: Key) {
  // Only the requested field is read. Both the stored values and the fallback are given `missing`,
  // so an absent store name reads the same as one that could not be fetched.
  const fields = pick(slipKeys, key)
  const stored = readSettings(dbQuery, fields, missing)
  return (await stored.catch(() => valuesOf(fields, missing)))[key]
}

export const getStoreName = () => slipSetting('store_name')

export const getCustomerNoLabel = () => slipSetting('customer_no_label')

/**
 * Clamped on reading, whatever was stored: 7 becomes 5 and 0 becomes 1.
 */
export const getPrintCopies = async () =>
  Math.min(5, Math.max(1, await slipSetting('print_copies')))

/**
 * The overloads let callers for receipts and kitchen tickets skip the null check; only a label can
 * be without a template.
 */
export async function getDefaultTemplate(type: 'receipt' | 'kitchen'): Promise<PrintTemplate>
export async function getDefaultTemplate(type: 'label'): Promise<PrintTemplate | null>
export async function getDefaultTemplate(
  type: PrintTemplate['type'] = 'receipt',
): Promise<PrintTemplate | null> {
  const stored = await dbGet<PrintTemplate>(
    'SELECT * FROM print_templates WHERE type = ? AND is_default = 1 LIMIT 1',
    [type],
  )
  // A failed read is treated like a missing row, so receipts and kitchen tickets still print with
  // the built-in layout.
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
  const id = await slipSetting(printerSettings[role])
  // An empty setting means that no printer was chosen. One that is deleted or switched off gives
  // undefined too, and getActivePrinter then searches.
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
  // A failed read looks like having no printers, and the result is null.
  const inUse = reply.success ? reply.data : []
  // A receipt would take a cup label for each of its centimetres.
  const printers = inUse.filter(({ type }) => role !== 'cashier' || type !== 'label')
  // Tried in turn: a printer of the role's own type, for receipts also the types thermal and
  // normal, then any that is not for the kitchen, and last the newest. With only a kitchen printer
  // left, a label goes there too.
  const found =
    (role && printers.find(({ type }) => type === role)) ||
    (role === 'cashier' && printers.find(({ type }) => ['thermal', 'normal'].includes(type))) ||
    (role && printers.find(({ type }) => type !== 'kitchen')) ||
    printers[0] ||
    null
  log.debug('[打印机查找]', role, found?.name)
  return found
}
