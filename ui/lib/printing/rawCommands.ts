/*
 * Turns typed command text into bytes and appends ready commands to such text. The text holds
 * either hexadecimal pieces parted by white space or \x escapes, and both functions must agree on
 * the form: what appendCommand adds has to be readable by parseCommands in the same syntax. The
 * command to append is given in hex form whichever syntax the text uses.
 */
import { hexDigits } from '@/common/printerConfig'

export type Syntax = 'hex' | 'escape'

/** The bytes that a typed text stands for; none at all when a hexadecimal piece is no byte. */
export function parseCommands(text: string, syntax: Syntax): number[] {
  if (syntax === 'escape') {
    // Takes the escapes that have two digits and skips all other text, so a wrong piece is left
    // out here and doesn't empty the result.
    return [...text.matchAll(/\\x([\da-fA-F]{2})/g)].map(([, digits]) => parseInt(digits, 16))
  }
  const bytes = text
    .trim()
    .split(/\s+/)
    .map((piece) => parseInt(piece, 16))
  // Empty text splits into one empty piece, which parses to NaN. NaN fails both comparisons, so
  // the result is an empty list.
  return bytes.every((byte) => byte >= 0 && byte <= 255) ? bytes : []
}

export function appendCommand(text: string, hex: string, syntax: Syntax): string {
  // A space is added unless the text is empty or ends in a space or newline. Without it, 1B 40
  // followed by 1D 56 00 would run together as 401D.
  if (syntax === 'hex') return /(^|[ \n])$/.test(text) ? text + hex : `${text} ${hex}`
  return (
    text +
    parseCommands(hex, 'hex')
      .map((byte) => `\\x${hexDigits(byte, 2)}`)
      .join('')
  )
}

/**
 * Grouped by heading. Each `hex` must be bytes parted by spaces: with a piece that is no byte,
 * parseCommands returns nothing and appendCommand would add nothing in the escape syntax.
 */
export const commandLibrary: Record<string, [name: string, description: string, hex: string][]> = {
  初始化命令: [
    ['初始化打印机', '重置打印机到默认状态', '1B 40'],
    ['选择字符集', '选择国际字符集（中国）', '1B 52 0F'],
    ['选择代码页', '选择代码页（简体中文GB18030）', '1B 74 FF'],
  ],
  文字格式: [
    ['左对齐', '设置文本左对齐', '1B 61 00'],
    ['居中对齐', '设置文本居中', '1B 61 01'],
    ['右对齐', '设置文本右对齐', '1B 61 02'],
    ['标准字体', '字体A（12x24）', '1B 4D 00'],
    ['压缩字体', '字体B（9x17）', '1B 4D 01'],
    ['加粗开启', '启用加粗', '1B 45 01'],
    ['加粗关闭', '关闭加粗', '1B 45 00'],
    ['双倍高度', '启用双倍高度', '1B 21 10'],
    ['双倍宽度', '启用双倍宽度', '1B 21 20'],
    ['双倍字体', '双倍宽度和高度', '1B 21 30'],
    ['正常大小', '恢复正常大小', '1B 21 00'],
  ],
  切纸与进纸: [
    ['全切', '执行全切（完全切断）', '1D 56 00'],
    ['半切', '执行半切（部分切断）', '1D 56 01'],
    ['进纸1行', '向前进纸1行', '1B 64 01'],
    ['进纸3行', '向前进纸3行', '1B 64 03'],
    ['进纸5行', '向前进纸5行', '1B 64 05'],
    ['走纸到切刀', '进纸到切刀位置', '1B 64 42'],
  ],
  条形码: [
    ['CODE39条码', '打印CODE39格式条形码', '1D 6B 04'],
    ['CODE128条码', '打印CODE128格式条形码', '1D 6B 49'],
    ['EAN13条码', '打印EAN13格式条形码', '1D 6B 02'],
    ['设置条码高度', '设置条形码高度（默认162）', '1D 68 A2'],
    ['设置条码宽度', '设置条形码模块宽度', '1D 77 02'],
    ['条码下方显示', '在条形码下方打印文本', '1D 48 02'],
  ],
  打开钱箱: [
    ['打开钱箱1', '打开钱箱（插座1）', '1B 70 00 32 C8'],
    ['打开钱箱2', '打开钱箱（插座2）', '1B 70 01 32 C8'],
  ],
  蜂鸣器: [
    ['蜂鸣1次', '蜂鸣器响1次', '1B 42 01 03'],
    ['蜂鸣2次', '蜂鸣器响2次', '1B 42 02 03'],
    ['蜂鸣3次', '蜂鸣器响3次', '1B 42 03 03'],
  ],
  查询状态: [
    ['查询打印机状态', '实时查询打印机状态', '10 04 01'],
    ['查询纸张状态', '查询纸张传感器状态', '10 04 04'],
  ],
}
