/*
 * Connects the printing channels to the services that find, test and drive printers. A handler
 * mostly picks the fields its service needs and leaves failures to `answer` or `answerData`, each
 * with a label for that channel. Scans and connection tests that take a while go through
 * `answerLogged` or `scanNetwork`, which also send news to the asking window before the reply is
 * ready. The vendor channels share one `vendorSdk` promise.
 */
import { messageOf } from '@/common/error'
import type { PrinterConfig } from '@/common/printerConfig'
import { callingWindow, sendTo } from '@/host/bridge/server'
import { getDb } from '@/host/db'
import { print as printInCloud } from '@/host/services/printing/cloudPrintService'
import {
  checkUSBAvailability,
  getAvailableUSBPrinters,
  getPrinters,
  getWindowsPrintersWMI,
} from '@/host/services/printing/deviceLists'
import { createDeviceLog, type DeviceLog } from '@/host/services/printing/deviceLog'
import { printKitchen, printReceipt, testPrinter } from '@/host/services/printing/escpos/documents'
import {
  discoverBonjourPrinters,
  getLocalIPs,
  scanNetworkPrinters,
  type SweepRequest,
} from '@/host/services/printing/networkDiscovery'
import { dispatchPrintJob } from '@/host/services/printing/printDispatcher'
import {
  sendRawCommands,
  testDeviceConnection,
  testNetworkConnection,
  testPrinterDetailed,
  type DiscoveredDevice,
} from '@/host/services/printing/printerCheck'
import {
  discoverAllDevices,
  discoverAllPrintersEnhanced,
  type DiscoveryOptions,
} from '@/host/services/printing/printerDiscovery'
import { printHtmlWindow, type PagePrintRequest } from '@/host/services/printing/printHtml'
import type { OrderData, PrintJob } from '@/host/services/printing/printJob'
import {
  printWithThermalPrinter,
  testThermalPrinterConnection,
  type ThermalPrinterConfig,
  type ThermalReceipt,
} from '@/host/services/printing/thermalPrinter'
import { vendorSdk } from '@/host/services/printing/vendorSdk'
import { keepOpenWhile } from '@/shell/windows'
import { forgetPapers } from '@/shell/windowsPrinters'
import { answer, answerData } from './answer'

/**
 * What both ESC/POS channels receive; the paper size may be missing or `null` and is handed on
 * unchanged.
 */
interface EscposRequest {
  orderData: OrderData
  printerConfig: PrinterConfig
  paperSize?: string | null
}

/** Answers with the log, each line of which the asking window also gets at once. */
async function answerLogged<T>(
  channel: 'print:discoveryLog' | 'print:testLog',
  failureLabel: string,
  work: (log: DeviceLog) => Promise<T>,
) {
  // Fetched before the first `await` and kept, so that lines written late in a long scan still go
  // to the window that asked.
  const window = callingWindow()
  const log = createDeviceLog((line) => sendTo(window, channel, line))
  try {
    // The `await` matters: a rejection has to be caught here, where the log is at hand to be
    // returned with the error.
    return await work(log)
  } catch (error) {
    // Written before the reply is built, so that the window hears of the failure on the log
    // channel as well. On success the reply is whatever `work` returns, so the work itself has to
    // include its lines.
    log.error(`${failureLabel}: ${messageOf(error)}`)
    return { success: false as const, error: messageOf(error), logs: log.lines }
  }
}

/**
 * Progress goes out on a channel of its own while the scan runs; the returned value carries the
 * final result.
 */
function scanNetwork(request: SweepRequest) {
  const window = callingWindow()
  return scanNetworkPrinters(request, (progress) => sendTo(window, 'print:scanProgress', progress))
}

/**
 * Shared by kitchen tickets, which get 30 seconds, and receipts, which get 20. A request counts as
 * a label as soon as `isNext` is set, even to `false`, and then the remembered papers are kept.
 * The `?.` lets a missing request through to the print call.
 */
const printPage = (request: PagePrintRequest, timeoutSec: number) =>
  answer('打印失败', () => {
    // All but labels may be the test of a printer that somebody has just set up anew.
    if (request?.isNext === undefined) forgetPapers()
    // `timeoutSec` comes after the spread, so the channel's limit wins over one in the request.
    return printHtmlWindow({ ...request, timeoutSec })
  })

/**
 * Requests are unpacked inside the closures given to `answer` and `answerData`, so a missing one
 * becomes a failure reply rather than a throw. `vendorSdk` is awaited there too: a failed load is
 * answered by each vendor channel that needs it, and awaiting it again does not load it again.
 * Default values such as the 5000 for mDNS replace `undefined` but not `null`.
 */
export const printerHandlers = {
  'print:checkUSBAvailability': () => answerData('检查USB可用性失败', checkUSBAvailability),
  'print:discoverAllDevices': () =>
    answerLogged('print:discoveryLog', '设备扫描失败', discoverAllDevices),
  'print:discoverAllDevicesEnhanced': (options?: DiscoveryOptions) =>
    answerLogged('print:discoveryLog', '增强版设备扫描失败', (log) =>
      discoverAllPrintersEnhanced(options ?? {}, log),
    ),
  'print:discoverBonjourPrinters': (timeout?: number) =>
    answerData('Bonjour发现失败', () => discoverBonjourPrinters(timeout)),
  'print:discoverMDNSPrinters': (timeout = 5000) =>
    answerData('mDNS发现失败', async () => (await vendorSdk).mdns.discoverPrinters(timeout)),
  'print:discoverVendorDevices': () =>
    answerData('发现厂商设备失败', async () => (await vendorSdk).discoverAllVendorDevices()),
  'print:dispatch': (job: PrintJob) =>
    answer('打印分发异常', () => keepOpenWhile(dispatchPrintJob(getDb(), job))),
  'print:escposKitchen': (request: EscposRequest) => {
    // Stands before `answer` and must not touch `request`, since a throw here would not be turned
    // into a reply.
    console.log('收到 ESC/POS 厨房单打印请求')
    return answer('ESC/POS 打印厨房单失败', () =>
      printKitchen(request.orderData, request.printerConfig, request.paperSize),
    )
  },
  'print:escposReceipt': (request: EscposRequest) => {
    console.log('收到 ESC/POS 小票打印请求')
    return answer('ESC/POS 打印小票失败', () =>
      printReceipt(request.orderData, request.printerConfig, request.paperSize),
    )
  },
  'print:getLocalIPs': () => answerData('获取本地IP失败', getLocalIPs),
  'print:getMDNSInstallGuide': () =>
    answerData('获取mDNS安装指南失败', async () => (await vendorSdk).getMDNSInstallGuide()),
  'print:getMDNSStatus': () =>
    answerData('获取mDNS状态失败', async () => (await vendorSdk).mdns.checkStatus()),
  'print:getPrinters': () => answerData('获取打印机列表失败', getPrinters),
  'print:getUSBPrinters': () => answer('获取USB打印机失败', getAvailableUSBPrinters),
  'print:getVendorDetails': () =>
    answerData('获取厂商详情失败', async () => (await vendorSdk).getVendorInfo()),
  'print:getVendorInfo': () =>
    answerData('获取厂商信息失败', async () => (await vendorSdk).getVendorInfo()),
  'print:getVendorSDKStatus': () =>
    answerData('获取厂商SDK状态失败', async () => (await vendorSdk).checkAllSDKStatus()),
  'print:getWindowsPrintersWMI': () => answerData('获取Windows打印机失败', getWindowsPrintersWMI),
  'print:kitchen': (request: PagePrintRequest) => printPage(request, 30),
  'print:receipt': (request: PagePrintRequest) => printPage(request, 20),
  'print:saveVendorConfig': (config: unknown) =>
    answer('保存厂商配置失败', async () => (await vendorSdk).saveConfig(config)),
  'print:scanNetworkPrinters': (request: SweepRequest) =>
    answerData('扫描网络打印机失败', () => scanNetwork(request)),
  'print:sendRawCommands': (request: { printerConfig: PrinterConfig; commands: number[] }) =>
    answer('发送原始命令失败', () => sendRawCommands(request.printerConfig, request.commands)),
  'print:testCloud': (request: { cloudConfig: unknown; content: string }) =>
    answer('云打印测试失败', () => printInCloud(request.content, request.cloudConfig)),
  'print:testDeviceConnection': (device: DiscoveredDevice) =>
    answerLogged('print:testLog', '测试失败', (log) => testDeviceConnection(device, log)),
  'print:testEscpos': (request: { printerConfig: PrinterConfig }) => {
    console.log('测试 ESC/POS 打印机')
    return answer('测试 ESC/POS 打印机失败', () => testPrinter(request.printerConfig))
  },
  'print:testEscposDetailed': (request: { printerConfig: PrinterConfig; withCodes?: boolean }) =>
    answer('详细测试 ESC/POS 打印机失败', () =>
      testPrinterDetailed(request.printerConfig, request.withCodes),
    ),
  'print:testNetworkConnection': (request: { ip: string; port?: number; timeout?: number }) =>
    answer('测试网络连接失败', () => testNetworkConnection(request)),
  'print:testThermalPrinter': (printerConfig: ThermalPrinterConfig) =>
    answer('测试热敏打印机失败', () => testThermalPrinterConnection(printerConfig)),
  'print:thermalPrint': (request: {
    /**
     * Plain text or a structured receipt; the handler passes either on and leaves telling them
     * apart to `printWithThermalPrinter`.
     */
    content: string | ThermalReceipt
    printerConfig: ThermalPrinterConfig
  }) =>
    answer('热敏打印失败', () => printWithThermalPrinter(request.content, request.printerConfig)),
  'print:vendorTestPrint': (request: { vendor: string; printerConfig: unknown }) =>
    answer('厂商测试打印失败', async () => {
      // Two waits: the inner one for the module to load, the outer one for the page to print.
      // Whatever the vendor call returns is dropped, so the success below means just that nothing
      // was thrown.
      await (await vendorSdk).printTestPage(request.vendor, request.printerConfig)
      return { success: true as const, message: '测试打印成功' }
    }),
}
