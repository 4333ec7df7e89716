/*
 * Runs the checks that can be made on a printer: a USB scan, a network connection test, and test
 * prints for a draft or a stored row. Calls to the printing engine go through `replyOf`, so a call
 * that threw arrives as a failed reply marked `thrown`, and the wording told to the user depends
 * on that mark. A stored row passes through `testPrint` to the `rowTests` entry for its mode, and
 * the reply comes back there to be told as success or failure.
 */
import { parseJson, readRecord } from '@/common/json'
import { buildPrinterConfigFromRow, networkPort, type PrinterConfig } from '@/common/printerConfig'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { showNotice } from '@/ui/core/dialogs'
import { failToPrint } from '@/ui/core/printing/printFailure'
import { deviceToTest, type PrinterDraft } from '@/ui/lib/printing/printerDraft'
import { printsPages, type StoredPrinter } from '@/ui/lib/printing/printers'
import { cloudTestText, printerTestPage } from '@/ui/lib/printing/testPages'
import { log, replyOf, type Outcome } from '@/ui/pages/print/requests'

/** Nothing when the scan failed. */
export async function scanUSBPrinters() {
  const reply = await replyOf((engine) => engine.getUSBPrinters())
  if (reply.success) {
    log.debug('扫描到的USB打印机:', reply.data)
    if (reply.data.length) succeed(`找到 ${reply.data.length} 个USB打印机`)
    else refuse('未找到USB打印机，请检查打印机是否已连接并开机')
    return reply.data
  }
  // A reply with `usbStatus` means that USB printing as such is unavailable, so the reason and the
  // ways out go into a notice instead of a short error.
  if ('usbStatus' in reply) {
    const { reason, alternatives, downloadUrl } = reply.usbStatus
    const advice = [
      'USB ESC/POS功能暂不可用',
      `原因：${reason}`,
      ['解决方案：', ...alternatives].join('\n'),
    ]
    if (downloadUrl) advice.push(`下载地址：${downloadUrl}`)
    void showNotice(advice.join('\n\n'), 'USB功能不可用', '我知道了')
  } else {
    // The text of a refusal stands alone; the prefix is added for a call that threw.
    fail(reply.thrown ? '扫描USB打印机失败: ' : '', reply.error || '扫描USB打印机失败')
  }
}

export async function testConnection({ ip, port }: PrinterConfig) {
  if (!ip) return refuse('请输入IP地址')
  const reply = await replyOf((engine) =>
    engine.testNetworkConnection({ ip, port: networkPort(port), timeout: 3000 }),
  )
  if (reply.success) return succeed(`连接成功！延迟: ${reply.latency}ms`)
  // A call that threw has its text in `error`, a refused connection in `message`.
  return reply.thrown ? fail('测试失败: ', reply.error) : fail('', reply.message || '连接失败')
}

export async function testEscposPrint(draft: PrinterDraft) {
  const printerConfig = deviceToTest(draft)
  // `deviceToTest` gives a string instead of a config when the draft cannot be tested, and that
  // string is shown as the reason.
  if (typeof printerConfig === 'string') return refuse(printerConfig)
  log.debug('测试打印配置:', printerConfig)
  const reply = await replyOf((engine) => engine.testEscpos({ printerConfig }))
  if (reply.success) return succeed('测试打印成功！请检查打印机是否输出测试内容')

  const reason = reply.error || '测试打印失败'
  log.error('测试打印失败:', reply.error)
  return failToPrint(reply.thrown ? '测试打印失败: ' : '', reason, 'ESC/POS 测试打印失败')
}

function storedConfig({ name, escpos_config: text }: StoredPrinter, failure: string) {
  // Unreadable text is logged with the printer's name, yet the test goes on with what `readRecord`
  // makes of it. Empty text is not logged.
  if (text && parseJson(text) === undefined) log.error(failure, name)
  return readRecord(text)
}

interface RowTest {
  send(printer: StoredPrinter, storeName: string): Promise<Outcome>
  success: string
  failure: string
}

const rowTests: Record<string, RowTest> = {
  escpos: {
    send(printer) {
      const stored = storedConfig(printer, '解析ESC/POS配置失败:')
      // An account of a cloud service is no device, and belongs in no log.
      const escpos_config = 'service' in stored ? null : stored
      const printerConfig = buildPrinterConfigFromRow({ ...printer, escpos_config })
      log.debug('ESC/POS测试打印配置:', printerConfig)
      return window.mensaro.print.testEscpos({ printerConfig })
    },
    success: 'ESC/POS测试打印成功',
    failure: 'ESC/POS打印失败：',
  },
  cloud: {
    send: (printer, storeName) =>
      window.mensaro.print.testCloud({
        cloudConfig: storedConfig(printer, '解析云打印配置失败:'),
        content: cloudTestText(storeName, printer.name),
      }),
    success: '云打印测试已下发',
    failure: '云打印失败：',
  },
  html: {
    async send({ name, device_name: printerName, paper_size: pageSize }, storeName) {
      // The system would ask for a printer, and a sale does not.
      if (!printerName?.trim()) return { success: false, error: '请先编辑打印机，填写设备名称' }
      const html = printerTestPage(storeName, name)
      return window.mensaro.print.receipt({ html, printerName, pageSize })
    },
    success: 'HTML测试打印已发送',
    failure: 'HTML打印失败：',
  },
}

/** Prints the way in which a sale would, also on a printer that is switched off here. */
export async function testPrint(printer: StoredPrinter, storeName: string): Promise<boolean> {
  const mode = printsPages(printer.print_mode, printer.type) ? 'html' : printer.print_mode
  // A null mode becomes '', which has no entry, so it falls back to the page test like an unknown
  // mode does.
  const { send, success, failure } = rowTests[mode ?? ''] ?? rowTests.html
  // `send` runs inside `replyOf`, so an error thrown while it builds the config is told as a
  // failure too.
  const reply = await replyOf(() => send(printer, storeName))
  if (reply.success) return succeed(success)
  // A refused cloud test with the error 'x' reads '云打印失败：x', a thrown one '打印失败: x'.
  const { thrown, error = '未知错误' } = reply
  return failToPrint('', (thrown ? '打印失败: ' : failure) + error)
}
