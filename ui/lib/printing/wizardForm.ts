/*
 * Holds the form of the printer wizard, tells what is still lacking in it, and turns it into a
 * connection config or a stored printer. The fields of all connection types live side by side, and
 * `connectionType` decides which of them count. `wizardProblem` returns the first problem as a
 * message, or undefined; the builders don't check the form again, so it has to be asked before
 * them.
 */
import { storedPaper } from '@/common/papers'
import { hexDigits, normalizeUsbId, type PrinterConfig } from '@/common/printerConfig'
import type { Brand } from './brands'
import { insertPrinter, printsPages, systemProblem } from './printers'

/**
 * USB ids are prefilled with the first pair of the brand, so a brand must list at least one.
 */
export const newWizardForm = ({ brandUsbIds: [usual] }: Brand) => ({
  name: '',
  printerType: 'cashier',
  paperSize: '80mm',
  customWidth: 80,
  customHeight: 200,
  connectionType: 'usb' as 'usb' | 'network' | 'serial' | 'system',
  vendorId: hexDigits(usual.vendorId, 4),
  productId: hexDigits(usual.productId, 4),
  ip: '',
  port: 9100,
  portName: '',
  baudRate: 115200,
  systemPrinterName: '',
  printMode: 'escpos',
})

export type WizardForm = ReturnType<typeof newWizardForm>

export const needsSystemPrinter = ({ printMode, printerType }: WizardForm) =>
  printsPages(printMode, printerType)

export const paperOfForm = ({ paperSize, customWidth, customHeight }: WizardForm) =>
  storedPaper(paperSize, customWidth, customHeight)

/**
 * One to four hex digits in either case, with or without `0x`: `0x1A2b` passes, `12345` doesn't.
 */
const isUsbId = (text: string) => /^(0x)?[\da-f]{1,4}$/i.test(text.trim())

function deviceProblem({ connectionType: type, ...form }: WizardForm) {
  if (type === 'usb' && ![form.vendorId, form.productId].every(isUsbId)) return '请输入 VID 和 PID'
  if (type === 'network' && !form.ip) return '请输入 IP 地址'
  if (type === 'serial' && !form.portName) return '请选择串口'
  // A form that isn't in `escpos` mode gets here for a drawer alone, and is then spared the system
  // check.
  return form.printMode === 'escpos' ? systemProblem(type) : undefined
}

/**
 * Pages reach a printer by its name in the system; only commands need its own address. A drawer
 * opens by a command, however its printer prints.
 */
export function wizardProblem(form: WizardForm, forDrawer = false): string | undefined {
  if (!form.name) return '请输入打印机名称'
  // Becomes false when pages are printed and no drawer is meant, which the next line lets pass
  // like undefined.
  const problem = (forDrawer || form.printMode === 'escpos') && deviceProblem(form)
  if (problem) return problem
  // A drawer needs the system name just when it is reached through the system, even if the printer
  // itself prints pages.
  const needsName = forDrawer ? form.connectionType === 'system' : needsSystemPrinter(form)
  if (needsName && !form.systemPrinterName) return '请选择系统打印机'
}

/**
 * The shape kept in the database. All four records are built before one is picked, so the USB ids
 * are normalized for other connections too.
 */
const connectionRecord = (form: WizardForm) =>
  ({
    usb: { vendorId: normalizeUsbId(form.vendorId), productId: normalizeUsbId(form.productId) },
    network: { ip: form.ip, port: form.port },
    serial: { port: form.portName, baud_rate: form.baudRate },
    system: { name: form.systemPrinterName },
  })[form.connectionType]

export function buildWizardPrinterConfig(form: WizardForm): PrinterConfig {
  const type = form.connectionType
  // The printer's name isn't part of this config; it stays in `systemPrinterName`.
  if (type === 'system') return { type }
  if (type === 'serial') return { type, port: form.portName, baudRate: form.baudRate }
  return { type, ...connectionRecord(form) }
}

/**
 * The connection is stored in either mode, but a config is handed on for `escpos` alone; page
 * printers pass null.
 */
export function saveWizardPrinter(form: WizardForm, now: string) {
  const connection = connectionRecord(form)
  const row = {
    name: form.name,
    type: form.printerType,
    device_name: form.systemPrinterName,
    connection_type: form.connectionType,
    connection_config: JSON.stringify(connection),
    print_mode: form.printMode,
    paper_size: paperOfForm(form),
  }
  const config = { type: form.connectionType, ...connection }
  return insertPrinter(row, form.printMode === 'escpos' ? config : null, now)
}
