/*
 * Tries out printers, from a bare network connection to a printed test page, and proposes settings
 * for devices that a discovery has found. testDeviceConnection picks a test by the device's type,
 * and that test reports its steps to the given log and returns a message, with a suggestion where
 * there is one. Its device tests turn printing failures into answers, whereas the detailed page
 * and the raw commands reject and leave the failure to their caller. Bytes go out through the
 * ESC/POS modules, and system printers get an HTML page.
 */
import { messageOf } from '@/common/error'
import { escapeHtml } from '@/common/html'
import {
  hexId,
  networkPort,
  normalizeUsbId,
  type PrinterConfig,
  type Suggestion,
} from '@/common/printerConfig'
import { formatSlashDateTime } from '@/common/time'
import { parsePaperSizeInMicrons } from '@/host/utils/printer-utils'
import { PageNotMade, type SystemPrinter } from '@/shell/printing'
import type { DeviceLog } from './deviceLog'
import { deliver } from './escpos/deliver'
import { testPrinter } from './escpos/documents'
import { loadSerial } from './escpos/serial'
import { Ticket } from './escpos/ticket'
import { printWithin } from './printHtml'
import { probe } from './probe'

/**
 * Opens a connection without printing anything. Failures come back as an answer, which also
 * carries the port that was really tried, after networkPort has filled it in.
 */
export async function testNetworkConnection(request: {
  ip: string
  port?: number
  timeout?: number
}) {
  const ip = request.ip
  const port = networkPort(request.port)
  console.log(`测试网络打印机连接: ${ip}:${port}`)
  try {
    // A timeout that is missing, zero or not a number becomes 3000 ms.
    const latency = await probe(ip, port, Number(request.timeout) || 3000)
    const message = `连接成功，延迟 ${latency}ms`
    return { success: true as const, ip, port, latency, message }
  } catch (failure) {
    const error = messageOf(failure)
    // The comparison relies on the exact message "timeout" from probe. If that text changed, a
    // timeout would be shown as an ordinary connection failure.
    const message = error === 'timeout' ? '连接超时' : `连接失败: ${error}`
    return { success: false as const, ip, port, error, message }
  }
}

/** What the detailed test page and its reply say about the way to the printer. */
async function describeConnection(config: PrinterConfig) {
  switch (config.type) {
    case 'usb': {
      const vendorId = normalizeUsbId(config.vendorId)
      const productId = normalizeUsbId(config.productId)
      const lines = [`VID: ${hexId(vendorId)}`, `PID: ${hexId(productId)}`]
      return { info: { vendorId, productId }, lines }
    }
    case 'network': {
      const { ip } = config
      const port = networkPort(config.port)
      return { info: { ip, port }, lines: [`IP地址: ${ip}`, `端口: ${port}`] }
    }
    case 'serial': {
      // Asked before the page is built, so a missing serial module is named as such and not as a
      // failure to print.
      if (!(await loadSerial())) throw new Error('串口模块未安装')
      const serialPort = config.port
      // The 9600 is for the page and the reply only; the configuration itself goes to deliver as
      // it came.
      const baudRate = config.baudRate || 9600
      return {
        info: { serialPort, baudRate },
        lines: [`串口: ${serialPort}`, `波特率: ${baudRate}`],
      }
    }
    default:
      throw new Error('不支持的打印机类型')
  }
}

/**
 * Prints a page that shows how the printer is connected, and returns the same details. An
 * unsupported type fails before anything is sent, and a failed delivery rejects, so an answer from
 * here means success.
 */
export async function testPrinterDetailed(config: PrinterConfig, withCodes = false) {
  const { info, lines } = await describeConnection(config)
  // One moment serves both the page and the reply, though the page shows it formatted and the
  // reply as an ISO time in UTC.
  const now = new Date()
  const divider = '='.repeat(32)
  const page = new Ticket()
    .fontA()
    .align('center')
    .style('bold-underlined')
    .size('double')
    .line('打印机测试页')
    .style('normal')
    .size('normal')
    .line(divider)
    .align('left')
    .line(`测试时间: ${formatSlashDateTime(now)}`)
    .line(`连接类型: ${config.type}`)
  // The ticket collects its content in place, so the result of each call can be dropped and the
  // chain picked up again below.
  for (const line of lines) page.line(line)
  page
    .line(divider)
    .align('center')
    .line()
    .line('中文打印测试')
    .line('English Print Test')
    .line('1234567890')
    .line('!@#$%^&*()')
    .line()
  // Both codes are optional and hold the same digits as the text line above, so a scan can be
  // compared with what is printed.
  if (withCodes) page.barcode('1234567890').qrCode('1234567890')
  page
    .line(divider)
    .style('bold')
    .line('✓ 连接成功')
    .style('normal')
    .line()
    .line('如果您能看到此页面')
    .line('说明打印机工作正常')
    .line()
    .line()
    .cut()
  // The page is complete before the first byte is sent, so an error while building it leaves no
  // half-printed paper.
  await deliver(config, page.bytes())
  return {
    success: true as const,
    message: '测试打印成功',
    connectionInfo: { type: config.type, timestamp: now.toISOString(), ...info },
  }
}

/** Sends bytes as they are, without initialisation or cut. */
export async function sendRawCommands(config: PrinterConfig, commands: number[]) {
  // Buffer.from keeps the low eight bits of each number: 27 stays 27, but 256 becomes 0. Values
  // should therefore be from 0 to 255.
  await deliver(config, Buffer.from(commands), '发送命令失败: ')
  return { success: true as const, message: '命令发送成功' }
}

/** A device as the discoveries list it. */
export interface DiscoveredDevice extends Partial<SystemPrinter> {
  /**
   * Any text is accepted, but the intersection with {} keeps the four known names visible to the
   * editor. Types without a test are answered in testDeviceConnection.
   */
  type: 'system' | 'usb' | 'serial' | 'network' | (string & {})
  displayName: string
  vendorId?: number | string
  productId?: number | string
  ip?: string
  port?: number
  path?: string
  manufacturer?: string
  /** Under which a printer announced itself. */
  serviceType?: string
}

/**
 * What a single device test answers. A system printer gets a suggestion even when its test fails;
 * the other kinds get one only after a successful print.
 */
interface DeviceTest {
  success: boolean
  message: string
  suggestedConfig?: Suggestion
}

const testPage = (displayName: string) => `<!doctype html>
<meta charset="utf-8">
<style>
  body { margin: 0; font-family: sans-serif; font-size: 12px }
  main { box-sizing: border-box; max-width: 250px; margin: 10px auto; padding: 10px; border: 1px solid; text-align: center }
  h2 { margin: 0 0 8px; font-size: 18px }
  p { margin: 4px 0 }
  small { color: gray }
</style>
<main>
  <h2>打印机测试页</h2>
  <p><b>打印机:</b> ${escapeHtml(displayName)}</p>
  <p><b>时间:</b> ${formatSlashDateTime(new Date())}</p>
  <p><b>打印模式:</b> HTML</p>
  <p>✓ 打印测试成功</p>
  <small>如果您看到此页面，说明打印机工作正常</small>
</main>`

/**
 * Guesses from the text alone, ignoring case and matching anywhere in it. "POS-58" matches by
 * name; "HP LaserJet" with the description "办公室" doesn't. "Receipt" and the Chinese words count
 * only in the name. The guess affects hints and suggestions, never which test is run.
 */
const looksThermal = (name: string, description: string) =>
  /pos|receipt|thermal|票据|热敏/i.test(name) || /pos|thermal/i.test(description)

/**
 * Prints an HTML page through the system's driver, even if the device looks like a thermal
 * printer. In that case the log points to ESC/POS mode, but the suggestion stays with HTML because
 * that is what was tried.
 */
async function testSystemPrinter(device: DiscoveredDevice, log: DeviceLog): Promise<DeviceTest> {
  const { name = '', displayName, description = '' } = device
  const thermal = looksThermal(name, description)
  log.info('设备类型: 系统打印机')
  log.info(`打印机名称: ${name}`)
  log.info(`描述: ${description || '无'}`)
  log.info(`状态: ${device.status}`)
  if (thermal) {
    log.warning('⚠️ 检测到可能是ESC/POS热敏打印机')
    log.info('建议：如果这是热敏打印机，推荐使用ESC/POS模式以获得更好的兼容性')
  }
  log.info('⚠️ 注意：将使用HTML打印模式测试')
  log.info('尝试HTML打印测试...')

  const plain = {
    connection_type: 'system',
    print_mode: 'html',
    name: displayName,
    system_printer_name: name,
    paper_size: '80mm',
  }
  // A likely thermal printer gets 58mm and a suffix, so "前台" becomes "前台 (驱动模式)". The test page
  // itself is laid out for 80mm either way.
  const suggestedConfig = thermal
    ? { ...plain, name: `${displayName} (驱动模式)`, paper_size: '58mm' }
    : plain
  try {
    const pageSize = parsePaperSizeInMicrons('80mm')
    // Calls printWithin directly, because printHtmlWindow would reduce the error to text and the
    // check for PageNotMade below needs its class. The ten seconds count from when the browser is
    // up.
    await printWithin(10_000, '打印超时', testPage(displayName), { printerName: name, pageSize })
  } catch (error) {
    const reason = messageOf(error) || '未知错误'
    // The page never got as far as the printer, so the failure says nothing about it. The message
    // speaks of the test, and the suggestion falls back to the plain one.
    if (error instanceof PageNotMade) {
      log.error(`✗ 系统打印机测试异常: ${reason}`)
      return { success: false, message: `测试异常: ${reason}`, suggestedConfig: plain }
    }
    log.error(`✗ 系统打印机测试失败: ${reason}`)
    if (thermal) log.info('💡 如果这是热敏打印机，建议尝试ESC/POS模式')
    // The suggestion is kept, since a cause such as missing paper doesn't make the settings wrong.
    return { success: false, message: `打印测试失败: ${reason}`, suggestedConfig }
  }
  log.success('✓ 系统打印机测试成功！')
  if (thermal) {
    log.info('💡 提示：这可能是ESC/POS热敏打印机')
    log.info('   - 当前配置：通过系统驱动 + HTML模式（推荐用于普通A4打印机）')
    log.info('   - 如果是热敏小票机：建议在USB列表中找到对应设备，使用ESC/POS模式')
  }
  return { success: true, message: '系统打印机测试成功，使用HTML打印模式', suggestedConfig }
}

async function testUsbPrinter(device: DiscoveredDevice, log: DeviceLog): Promise<DeviceTest> {
  const { displayName, vendorId, productId } = device
  log.info('设备类型: USB打印机 (ESC/POS)')
  log.info(`VID: ${hexId(vendorId)}`)
  log.info(`PID: ${hexId(productId)}`)
  log.info('⚠️ 注意：将直接发送ESC/POS指令测试')
  log.info('尝试打开USB设备...')
  try {
    // Goes straight to the device by its ids, without the system's driver.
    await testPrinter({ type: 'usb', vendorId, productId })
  } catch (error) {
    log.error(`✗ USB打印机测试异常: ${messageOf(error)}`)
    // No suggestion goes along, so the caller reports null for it.
    return { success: false, message: messageOf(error) }
  }
  log.success('✓ USB打印机测试成功！')
  // The ids are passed on in the form in which the discovery gave them.
  const suggestedConfig = {
    connection_type: 'usb',
    print_mode: 'escpos',
    name: displayName,
    usb_vendor_id: vendorId,
    usb_product_id: productId,
    paper_size: '58mm',
  }
  return { success: true, message: 'USB打印机连接成功', suggestedConfig }
}

async function testSerialPrinter(device: DiscoveredDevice, log: DeviceLog): Promise<DeviceTest> {
  const { displayName, path } = device
  log.info('设备类型: 串口打印机 (ESC/POS)')
  log.info(`串口路径: ${path}`)
  log.info(`制造商: ${device.manufacturer || '未知'}`)
  log.info('⚠️ 注意：将通过串口发送ESC/POS指令测试')
  log.info('尝试打开串口...')
  try {
    // Discovery gives no speed, so 9600 is tried. The suggestion below repeats the number and has
    // to change with it, or it would propose a speed that wasn't tested.
    await testPrinter({ type: 'serial', port: path, baudRate: 9600 })
  } catch (error) {
    log.error(`✗ 串口打印机测试异常: ${messageOf(error)}`)
    return { success: false, message: messageOf(error) }
  }
  log.success('✓ 串口打印机测试成功！')
  const suggestedConfig = {
    connection_type: 'serial',
    print_mode: 'escpos',
    name: displayName,
    serial_port: path,
    baud_rate: 9600,
    paper_size: '58mm',
  }
  return { success: true, message: '串口打印机连接成功', suggestedConfig }
}

/**
 * Tests in two steps, first the connection and then a print, so that an unreachable address is
 * told apart from a printer that answers but fails to print.
 */
async function testNetworkPrinter(device: DiscoveredDevice, log: DeviceLog): Promise<DeviceTest> {
  const { displayName, ip = '' } = device
  // Their announced port speaks another language.
  const port = ['ipp', 'printer'].includes(device.serviceType ?? '') ? 9100 : device.port
  log.info('设备类型: 网络打印机 (ESC/POS)')
  log.info(`IP地址: ${ip}`)
  log.info(`端口: ${port}`)
  log.info('⚠️ 注意：将通过网络发送ESC/POS指令测试')
  log.info('测试网络连接...')
  const connection = await testNetworkConnection({ ip, port, timeout: 3000 })
  // Ends here without trying to print, which would only run into the same failure again.
  if (!connection.success) {
    log.error(`✗ 网络连接失败: ${connection.message}`)
    return { success: false, message: connection.message }
  }
  log.success(`✓ 网络连接成功，延迟 ${connection.latency}ms`)
  log.info('尝试ESC/POS打印测试...')
  try {
    await testPrinter({ type: 'network', ip, port })
  } catch (error) {
    log.error(`✗ 打印测试异常: ${messageOf(error)}`)
    return { success: false, message: messageOf(error) }
  }
  log.success('✓ 网络打印机测试成功！')
  // The port is the one that was tested: for a device announced as "ipp" on port 631 this is 9100,
  // not 631.
  const suggestedConfig = {
    connection_type: 'ethernet',
    print_mode: 'escpos',
    name: displayName,
    ip_address: ip,
    port,
    paper_size: '80mm',
  }
  return { success: true, message: '网络打印机连接成功', suggestedConfig }
}

/**
 * A map finds only what was put into it, so a type such as "constructor" has no test, where a
 * plain object would return an inherited member. A new kind of device needs its entry here.
 */
const tests = new Map<string, typeof testSystemPrinter>([
  ['system', testSystemPrinter],
  ['usb', testUsbPrinter],
  ['serial', testSerialPrinter],
  ['network', testNetworkPrinter],
])

/** Tests a discovered device and suggests the printer that could be made of it. */
export async function testDeviceConnection(device: DiscoveredDevice, log: DeviceLog) {
  log.info(`========== 测试设备连接: ${device.displayName} ==========`)
  const test = tests.get(device.type)
  // A type without a test is an ordinary failed answer, not an exception.
  const result = test ? await test(device, log) : { success: false, message: '未知错误' }
  log.info('========== 测试完成 ==========')
  // The order matters: null comes first, so a test's own suggestion replaces it, and an answer
  // without one still has the key.
  return { suggestedConfig: null, ...result, logs: log.lines }
}
