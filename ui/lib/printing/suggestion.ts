/*
 * Turns a discovered printer into a draft that can be edited or saved like any other.
 * suggestedDraft starts from the defaults of a new printer, guesses the purpose from the name and
 * paper, and lays over them the address that connectionOf picks for the kind of connection.
 */
import type { Suggestion } from '@/common/printerConfig'
import { newPrinterDraft, type PrinterDraft } from './printerDraft'
import type { Purpose } from './printers'

/**
 * The first match wins, anywhere in the name and in upper or lower case, so Kitchen LABEL is a
 * label printer. The paper counts only when no word matches: 50x30 alone gives label, but POS on
 * 50x30 stays cashier.
 */
export function guessPrinterType(name = '', paperSize = ''): Purpose {
  if (/label|标签|barcode|条码|qr|tag|sticker/i.test(name)) return 'label'
  if (/kitchen|厨房|cook|chef/i.test(name)) return 'kitchen'
  if (/cashier|收银|receipt|小票|pos|retail/i.test(name)) return 'cashier'
  return /40|30/.test(paperSize) ? 'label' : 'cashier'
}

function connectionOf(
  suggestion: Suggestion,
): Partial<Pick<PrinterDraft, 'escposConfig' | 'connectionConfig'>> {
  switch (suggestion.connection_type) {
    case 'usb': {
      const { usb_vendor_id: vendorId, usb_product_id: productId } = suggestion
      return { escposConfig: { type: 'usb', vendorId, productId } }
    }
    case 'serial': {
      const [port, rate] = [suggestion.serial_port, suggestion.baud_rate || 9600]
      return {
        escposConfig: { type: 'serial', port, baudRate: rate },
        connectionConfig: { port, baud_rate: rate },
      }
    }
    case 'ethernet':
    case 'wifi': {
      // Goes into both configs because addressOf reads escposConfig in escpos mode and
      // connectionConfig in the others.
      const address = { ip: suggestion.ip_address, port: suggestion.port || 9100 }
      return { escposConfig: { type: 'network', ...address }, connectionConfig: address }
    }
    // Leaves escposConfig out, so the draft keeps the default one.
    default:
      return { connectionConfig: { system_printer_name: suggestion.system_printer_name } }
  }
}

export function suggestedDraft(suggestion: Suggestion): PrinterDraft {
  const { name, connection_type, print_mode, paper_size } = suggestion
  const usual = newPrinterDraft()
  const { escposConfig, connectionConfig } = connectionOf(suggestion)
  return {
    ...usual,
    name,
    type: guessPrinterType(name, paper_size),
    device_name: suggestion.system_printer_name ?? '',
    connection_type,
    print_mode,
    paper_size: paper_size || usual.paper_size,
    escposConfig: { ...usual.escposConfig, ...escposConfig },
    connectionConfig: { ...usual.connectionConfig, ...connectionConfig },
  }
}
