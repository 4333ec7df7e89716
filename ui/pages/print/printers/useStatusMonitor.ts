/*
 * Keeps a reactive map of which printers are online. It is filled at first from the stored status,
 * then a timer goes through the printers one after another, probes each in the way its kind
 * allows, stores the finding and updates the map. Disposing of the surrounding effect scope ends
 * this, so `useStatusMonitor` has to be called inside one, such as a component's setup.
 */
import { onScopeDispose, reactive } from 'vue'
import { messageOf } from '@/common/error'
import type { Id } from '@/common/id'
import { networkPort, normalizeUsbId, type PrinterConfig } from '@/common/printerConfig'
import type { StoredPrinter } from '@/ui/lib/printing/printers'
import { log, replyOf } from '@/ui/pages/print/requests'

const CHECK_EVERY = 30_000

interface Finding {
  online: boolean
  errorMessage: string | null
}

/**
 * For a device that cannot be looked up at all; without a message, unlike a printer that was
 * looked for and not found.
 */
const unreachable: Finding = { online: false, errorMessage: null }

const presence = (online: boolean, missing: string): Finding => ({
  online,
  errorMessage: online ? null : missing,
})

async function probeDevice({
  type,
  ip,
  port,
  vendorId,
  productId,
}: PrinterConfig): Promise<Finding> {
  const { print } = window.mensaro
  // A network printer without an address falls through to `unreachable` below.
  if (type === 'network' && ip) {
    const reply = await print.testNetworkConnection({ ip, port: networkPort(port), timeout: 2000 })
    return presence(reply.success, reply.success ? '' : reply.message || reply.error)
  }
  if (type !== 'usb') return unreachable
  const reply = await print.getUSBPrinters()
  if (!reply.success) return unreachable
  // Stored ids may be text or numbers, so they are normalized before being compared with the
  // numbers the engine lists.
  const isThere = reply.data.some(
    (device) =>
      device.vendorId === normalizeUsbId(vendorId) &&
      device.productId === normalizeUsbId(productId),
  )
  return presence(isThere, 'USB设备未找到')
}

async function checkPrinterStatus({
  print_mode,
  escpos_config,
  device_name,
}: StoredPrinter): Promise<Finding> {
  // `canBeProbed` has made sure that there is a config. Broken JSON throws here, and the caller
  // turns that into an offline finding.
  if (print_mode === 'escpos') return probeDevice(JSON.parse(escpos_config!))
  const reply = await window.mensaro.print.getPrinters()
  if (!reply.success) return unreachable
  return presence(
    reply.data.some(({ name }) => name === device_name),
    '系统打印机未找到',
  )
}

const canBeProbed = ({ status, print_mode, escpos_config }: StoredPrinter) =>
  status === 1 && print_mode !== 'cloud' && (print_mode !== 'escpos' || Boolean(escpos_config))

/** Whether each printer is online, by its id: as stored at first, then as found while the page is open. */
export function useStatusMonitor(printers: () => StoredPrinter[]) {
  const printerStatusMap = reactive(new Map<Id, boolean>())
  let stopped = false

  async function loadPrinterStatus() {
    const reply = await replyOf(() => window.mensaro.printer.getAllStatus())
    if (!reply.success) return log.error('加载打印机状态失败:', reply.error)
    for (const row of reply.data) printerStatusMap.set(row.printer_id, row.online === 1)
  }

  async function checkAllPrinters() {
    // The list is read anew for each round, so printers added or switched off meanwhile count from
    // the next one.
    for (const printer of printers().filter(canBeProbed)) {
      // Clearing the timer does not end a round already running; this check does, before the next
      // printer.
      if (stopped) return
      const finding = await checkPrinterStatus(printer).catch((error) => {
        log.error(`检查打印机 ${printer.name} 状态失败:`, messageOf(error))
        return presence(false, messageOf(error))
      })
      // `replyOf` keeps a failed update from ending the round, and the map shows the finding even
      // if it was not stored.
      await replyOf(() =>
        window.mensaro.printer.updateStatus({ printerId: printer.id, ...finding }),
      )
      printerStatusMap.set(printer.id, finding.online)
    }
  }

  void loadPrinterStatus()
  const timer = setInterval(checkAllPrinters, CHECK_EVERY)
  onScopeDispose(() => {
    stopped = true
    clearInterval(timer)
  })
  return printerStatusMap
}
