/*
 * Builds the test prints of the printer bench and runs them with a log. An entry of the list pairs
 * its texts with a prepare function that looks up the chosen device. The runner calls prepare,
 * stops with the hint when there is no device, and otherwise prints and reports the outcome both
 * in the bench log and as a message. Prints go either as HTML to a system printer or as device
 * settings to the ESC/POS calls. Sample rows for the history and the queue are added separately.
 */
import { ElLoading } from 'element-plus'
import { messageOf } from '@/common/error'
import { hexDigits, type PrinterConfig } from '@/common/printerConfig'
import { formatSlashDateTime } from '@/common/time'
import { fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { buildPrintOrderData } from '@/ui/core/printing/orderData'
import { getCustomerNoLabel, getDefaultTemplate, getStoreName } from '@/ui/core/printing/printSetup'
import { generateReceiptHtml } from '@/ui/lib/printing/receipt'
import { benchLines, benchOrder, sampleHistory, sampleTasks } from '@/ui/lib/printing/samples'
import { simpleTestPage } from '@/ui/lib/printing/testPages'
import { replyOf, type Outcome } from '@/ui/pages/print/requests'
import { failedOrBroke, type BenchDevices } from './useBenchDevices'

interface PageOptions {
  pageSize: string
  copies: number
  /** Otherwise the system's print dialog asks. */
  silent: boolean
}

interface BenchTest {
  title: string
  description: string
  button: string
  /** Asks for the device that it lacks. */
  hint: string
  /** What the first and the last line of its log, the line of its outcome and its message call it. */
  names: { start: string; end: string; logged: string; told: string }
  /** Nothing while no device is chosen. */
  prepare(): (() => Promise<Outcome & { connectionInfo?: object }>) | undefined
}

/**
 * The entries read bench and page when a test is prepared or printed, not when the list is built.
 * The list can therefore be made before a device is found and still follows later choices.
 */
export function benchTests(bench: BenchDevices, page: PageOptions): BenchTest[] {
  const info = (...messages: string[]) => messages.forEach((message) => bench.note('INFO', message))

  // The chosen name goes along only for a silent print; otherwise printerName is null, which
  // leaves the choice to the system's dialog.
  const printPage = (html: string, name: string) =>
    window.mensaro.print.receipt({
      html,
      printerName: page.silent ? name : null,
      pageSize: page.pageSize,
      copies: page.copies,
    })

  // Takes the same route as a real receipt, with the default template, store name and customer
  // number label from the settings, but with a made-up order. An error while these are fetched
  // rejects the promise, so it reaches runBenchTest as a reply with an error.
  async function printHtmlReceipt({ name }: { name: string }) {
    const order = benchOrder()
    info(
      `打印机: ${name}`,
      `纸张尺寸: ${page.pageSize}`,
      `打印份数: ${page.copies}`,
      `生成测试订单: ${order.order_no}`,
      '生成小票HTML...',
    )
    const template = await getDefaultTemplate('receipt')
    const html = generateReceiptHtml(
      order,
      benchLines,
      template,
      await getStoreName(),
      await getCustomerNoLabel(),
    )
    info(`HTML长度: ${html.length} 字符`, '调用打印接口...')
    return printPage(html, name)
  }

  function printSimplePage({ name }: { name: string }) {
    info(`打印机: ${name}`, '调用简单打印接口...')
    return printPage(simpleTestPage(name, page.pageSize), name)
  }

  // Shared by the USB, serial and network tests. The steps are a function because the order number
  // they may mention exists only once the order has been made here. They are logged before the
  // order data is built, so they stand in the log even if that fails.
  async function printOnDevice(printerConfig: PrinterConfig, steps: (orderNo: string) => string[]) {
    const order = benchOrder()
    const isSerial = printerConfig.type === 'serial'
    // A serial print gets created_at as it is, the other device types get it reformatted with
    // slashes.
    const order_time = isSerial ? order.created_at : formatSlashDateTime(new Date(order.created_at))
    info(...steps(order.order_no))
    const orderData = await buildPrintOrderData({ ...order, order_time }, benchLines, {
      storeName: await getStoreName(),
      tableName: order.table_no,
      cashier: isSerial ? '测试员' : '测试收银员',
      customerNoLabel: await getCustomerNoLabel(),
    })
    return window.mensaro.print.escposReceipt({
      orderData,
      printerConfig,
      paperSize: page.pageSize,
    })
  }

  // This and the next two finders turn the chosen device into the settings its connection needs,
  // or give undefined when nothing is chosen. The type is what printOnDevice later uses to tell a
  // serial printer from the others.
  const usb = () => {
    const device = bench.targets.usb
    return device && { type: 'usb', vendorId: device.vendorId, productId: device.productId }
  }
  const serial = () => {
    const device = bench.targets.serial
    return device && { type: 'serial', port: device.path, baudRate: bench.chosen.baudRate }
  }
  const network = () => {
    const device = bench.targets.network
    return device && { type: 'network', ip: device.ip, port: device.port }
  }

  // Joins a finder and a print function into a prepare function. The finder runs as soon as
  // prepare is called, and the device it returns is held by the inner function, so choosing
  // another one during the print changes nothing. Nothing is printed or logged until that inner
  // function is called.
  const on =
    <Target>(find: () => Target | undefined, print: (target: Target) => Promise<Outcome>) =>
    () => {
      const target = find()
      return target && (() => print(target))
    }

  return [
    {
      title: '方案一：HTML 打印',
      description: '在隐藏窗口中排版，通过系统驱动打印',
      button: '测试 HTML 打印',
      hint: '请先选择系统打印机',
      names: {
        start: '开始测试 HTML 打印',
        end: 'HTML 打印测试结束',
        logged: 'HTML 打印',
        told: 'HTML 打印',
      },
      prepare: on(() => bench.targets.system, printHtmlReceipt),
    },
    {
      title: '方案二：ESC/POS 打印',
      description: '直接发送 ESC/POS 指令到打印机',
      button: '测试 ESC/POS 打印',
      hint: '请先选择USB热敏打印机',
      names: {
        start: '开始测试 ESC/POS 打印',
        end: 'ESC/POS 打印测试结束',
        logged: 'ESC/POS 打印',
        told: 'ESC/POS 打印',
      },
      prepare: on(usb, (device) =>
        printOnDevice(device, (orderNo) => [
          `USB设备: VID=${hexDigits(device.vendorId)}, PID=${hexDigits(device.productId)}`,
          `生成测试订单: ${orderNo}`,
          '调用 ESC/POS 打印接口...',
        ]),
      ),
    },
    {
      title: '简单测试打印',
      description: '仅打印测试文本，验证连接',
      button: '测试简单打印',
      hint: '请先选择系统打印机',
      names: {
        start: '开始测试简单打印',
        end: '简单打印测试结束',
        logged: '简单打印',
        told: '简单打印',
      },
      prepare: on(() => bench.targets.system, printSimplePage),
    },
    {
      title: '串口/蓝牙 ESC/POS 打印',
      description: '通过串口发送ESC/POS指令（支持蓝牙虚拟串口）',
      button: '测试串口打印',
      hint: '请先选择串口设备',
      names: {
        start: '开始测试串口/蓝牙 ESC/POS',
        end: '串口打印测试结束',
        logged: '串口 ESC/POS 打印',
        told: '串口打印',
      },
      prepare: on(serial, (device) =>
        printOnDevice(device, () => [
          `串口: ${device.port}`,
          `波特率: ${device.baudRate}`,
          `制造商: ${bench.targets.serial?.manufacturer}`,
          '订单数据准备完成，发送 ESC/POS 打印请求...',
        ]),
      ),
    },
    {
      title: '网络打印机 ESC/POS 打印',
      description: '通过网络发送ESC/POS指令',
      button: '测试网络打印',
      hint: '请先扫描或输入网络打印机地址',
      names: {
        start: '开始测试网络打印机 ESC/POS',
        end: '网络打印机测试结束',
        logged: '网络 ESC/POS 打印',
        told: '网络打印',
      },
      prepare: on(network, (device) =>
        printOnDevice(device, () => [
          `打印机地址: ${device.ip}:${device.port}`,
          '调用网络 ESC/POS 打印接口...',
        ]),
      ),
    },
    {
      title: '详细测试打印',
      description: '打印详细测试页，包含连接信息',
      button: '详细测试打印',
      hint: '请先选择USB或网络打印机',
      names: {
        start: '开始详细测试打印',
        end: '详细测试打印结束',
        logged: '详细测试打印',
        told: '详细测试打印',
      },
      // The serial port comes last: most computers have one, and it is chosen by itself.
      prepare: on(
        (): PrinterConfig | undefined => usb() ?? network() ?? serial(),
        (printerConfig) => {
          // Written when the print starts, so it follows the start line in the log and shows which
          // of the three connections was picked.
          info(`打印机类型: ${printerConfig.type}`)
          return window.mensaro.print.testEscposDetailed({ printerConfig })
        },
      ),
    },
  ]
}

/**
 * Runs one test from start line to end line. An error thrown by the print comes back from replyOf
 * as a reply, so the end line is written after a failure too.
 */
export async function runBenchTest({ names, hint, prepare }: BenchTest, { note }: BenchDevices) {
  const print = prepare()
  // This comes before the first log line, so a test without a device leaves only the hint and no
  // trace in the log.
  if (!print) return refuse(hint)
  note('INFO', `========== ${names.start} ==========`)
  const reply = await replyOf(print)
  if (reply.success) {
    note('SUCCESS', `✅ ${names.logged}成功！`)
    // Only some replies carry connection details, so the line is left out for the others.
    if (reply.connectionInfo) note('INFO', `连接信息: ${JSON.stringify(reply.connectionInfo)}`)
    succeed(`${names.told}成功`)
  } else {
    // The wording tells a print that was answered with a failure from one that threw an error.
    note('ERROR', `❌ ${names.logged}${failedOrBroke(reply)}: ${reply.error}`)
    fail(`${names.told}${failedOrBroke(reply)}: `, reply.error)
  }
  note('INFO', `========== ${names.end} ==========`)
}

/**
 * Adds the samples one after another and counts those that were accepted.
 */
export async function addSampleData({ note }: BenchDevices) {
  const { print } = window.mensaro
  const overlay = ElLoading.service({ lock: true, text: '正在添加测试数据...' })
  try {
    let [rows, tasks] = [0, 0]
    // Number turns success into 1 or 0, so a refused row is skipped in the count while the loop
    // goes on: three rows with one refused give 2. An error that is thrown ends both loops, and
    // what was added before it stays.
    for (const row of sampleHistory) rows += Number((await print.addHistory(row)).success)
    for (const task of sampleTasks) tasks += Number((await print.addToQueue(task)).success)
    succeed(`测试数据添加成功！历史记录: ${rows} 条，队列任务: ${tasks} 个`)
    note('SUCCESS', `✅ 测试数据添加成功：历史 ${rows} 条，队列 ${tasks} 个`)
  } catch (error) {
    failWithError('添加测试数据失败：', error)
    note('ERROR', `❌ 添加测试数据失败: ${messageOf(error)}`)
  } finally {
    // The overlay covers the page, so it has to go after a failure as well.
    overlay.close()
  }
}
