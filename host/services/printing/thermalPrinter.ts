import { messageOf } from '@/common/error'
import { escapeHtml } from '@/common/html'
import type { PrinterConfig } from '@/common/printerConfig'
import { formatSlashDateTime } from '@/common/time'
import { getPrintTimeout, parsePaperSizeInMicrons } from '@/host/utils/printer-utils'
import { writeToDevice } from '@/shell/printing'
import { deliver } from './escpos/deliver'
import { Ticket } from './escpos/ticket'
import { inTurn } from './escpos/turns'
import { printWithin } from './printHtml'

/** Plain tickets for printers whose commands are not those of ESC/POS. */

const alignments = { left: 0, center: 1, right: 2 }

interface Line {
  text: string
  align?: keyof typeof alignments
  /** Bold and twice as high. */
  large?: boolean
}

const ESC = 0x1b
const GS = 0x1d

const epson = {
  align: (side: number) => [ESC, 0x61, side],
  large: (on: number) => [ESC, 0x45, on, GS, 0x21, on],
  cut: [ESC, 0x64, 3, GS, 0x56, 0],
}
const star = {
  align: (side: number) => [ESC, GS, 0x61, side],
  large: (on: number) => [ESC, on ? 0x45 : 0x46, ESC, 0x68, on],
  cut: [ESC, 0x64, 2],
}
const daruma = {
  align: (side: number) => [ESC, 0x6a, side],
  large: (on: number) => [ESC, on ? 0x45 : 0x46, ESC, 0x77, on],
  cut: [ESC, 0x6d],
}

function commandsOf(brand = '') {
  const name = brand.toLowerCase()
  if (name.includes('star')) return star
  return name.includes('daruma') ? daruma : epson
}

function bytesOf(lines: Line[], brand?: string): Buffer {
  const commands = commandsOf(brand)
  const parts = lines.flatMap(({ text, align = 'left', large }) => [
    Buffer.from([...commands.align(alignments[align]), ...commands.large(large ? 1 : 0)]),
    new Ticket().line(text).bytes(),
  ])
  return Buffer.concat([...parts, Buffer.from(commands.cut)])
}

const pageOf = (lines: Line[]): string => `<!doctype html>
<meta charset="utf-8">
<style>body { margin: 3mm; font: 12px sans-serif } p { margin: 0; min-height: 1.3em; white-space: pre-wrap }</style>
${lines.map(({ text, align = 'left', large }) => `<p style="text-align: ${align};${large ? 'font: bold 20px sans-serif' : ''}">${escapeHtml(text)}</p>`).join('\n')}`

export interface ThermalPrinterConfig extends PrinterConfig {
  brand?: string
  /** The device file of a USB printer. */
  path?: string
}

function deliverTicket(config: ThermalPrinterConfig, bytes: Buffer): Promise<void> {
  const path = config.path || '/dev/usb/lp0'
  const hasDeviceFile = config.type === 'usb' && (config.path || !config.vendorId)
  return hasDeviceFile ? inTurn(path, () => writeToDevice(path, bytes)) : deliver(config, bytes)
}

async function send(lines: Line[], config: ThermalPrinterConfig): Promise<void> {
  if (!['network', 'serial', 'usb', 'system'].includes(config.type ?? '')) {
    throw new Error('不支持的打印机类型')
  }
  try {
    if (config.type !== 'system') return await deliverTicket(config, bytesOf(lines, config.brand))
    const pageSize = parsePaperSizeInMicrons('80mm')
    await printWithin(getPrintTimeout(20), '打印超时', pageOf(lines), {
      printerName: config.name,
      pageSize,
    })
  } catch (error) {
    console.error('热敏打印失败:', messageOf(error))
    throw new Error('打印机连接失败', { cause: error })
  }
}

export async function testThermalPrinterConnection(config: ThermalPrinterConfig) {
  if (config.type === 'usb') throw new Error('不支持的打印机类型')
  const texts = ['=== 连接测试 ===', '', '打印机连接正常', '', formatSlashDateTime(new Date())]
  await send(
    texts.map((text) => ({ text, align: 'center' })),
    config,
  )
  return { success: true as const, message: '连接成功并已打印测试页' }
}

export interface ThermalReceipt {
  type?: string
  storeName?: string
  orderNo?: string
  orderTime?: string
  items?: { name: string; quantity: number; price: number; total: number }[]
  total?: number
  footer?: string
}

function receiptLines(receipt: ThermalReceipt): Line[] {
  const rule = { text: '-'.repeat(32) }
  return [
    { text: receipt.storeName || '收银小票', align: 'center', large: true },
    rule,
    { text: `订单号: ${receipt.orderNo}` },
    { text: `时间: ${receipt.orderTime}` },
    rule,
    ...(receipt.items ?? []).flatMap(({ name, quantity, price, total }) => [
      { text: name },
      { text: `  ${quantity} x ${price} = ${total}` },
    ]),
    rule,
    { text: `合计: ${receipt.total}`, align: 'right' },
    { text: '', align: 'center' },
    { text: receipt.footer || '谢谢惠顾', align: 'center' },
  ]
}

export async function printWithThermalPrinter(
  content: string | ThermalReceipt,
  config: ThermalPrinterConfig,
) {
  let lines: Line[] = []
  if (typeof content === 'string') lines = [{ text: content }]
  else if (content.type === 'receipt') lines = receiptLines(content)
  await send(lines, config)
  return { success: true as const, message: '打印成功' }
}
