import iconv from 'iconv-lite'
import { withoutCommands } from '@/host/services/printing/plainText'

const ESC = 0x1b
const GS = 0x1d

const ALIGNMENTS = { left: 0, center: 1 }

/** GBK has only the wide yen sign, and this tick. */
const toGbk = (text: string): Buffer =>
  iconv.encode(text.replaceAll('¥', '￥').replaceAll('✓', '√'), 'gbk')

/** A Chinese character takes two columns, as it takes two bytes. */
const widthOf = (text: string) => toGbk(withoutCommands(text)).length

/** The parts of a line, each with the blanks before it. */
type Parts = string[]

/**
 * The parts within the columns, if losing blanks is enough for that: the first gaps give way first,
 * which keeps the right edge in line, and one blank stays between two parts.
 */
function squeezed(parts: Parts, columns: number): string | undefined {
  if (widthOf(parts.join('')) <= columns) return parts.join('')
  const least = (index: number) => Math.min(index, 1)
  const texts = parts.map((part) => part.trimStart())
  let room = columns - widthOf(texts.join(' '))
  if (room < 0) return undefined
  return texts.reduceRight((line, text, index) => {
    const wanted = Math.max(0, parts[index].length - text.length - least(index))
    const kept = Math.min(wanted, room)
    room -= kept
    return ' '.repeat(least(index) + kept) + text + line
  }, '')
}

/** An ESC/POS document in the making: commands and lines in the order in which they print. */
export class Ticket {
  private readonly parts: Buffer[] = []
  /** The text alone, for the log. */
  readonly lines: string[] = []

  private readonly paperColumns: number
  private doubled = false

  constructor(paperSize?: string | null) {
    this.paperColumns = paperSize === '58mm' ? 32 : 48
  }

  private command(...bytes: number[]): this {
    this.parts.push(Buffer.from(bytes))
    return this
  }

  fontA(): this {
    return this.command(ESC, 0x4d, 0)
  }

  align(alignment: keyof typeof ALIGNMENTS): this {
    return this.command(ESC, 0x61, ALIGNMENTS[alignment])
  }

  style(style: 'normal' | 'bold' | 'bold-underlined'): this {
    const underline = style === 'bold-underlined' ? 1 : 0
    const bold = style === 'normal' ? 0 : 1
    return this.command(ESC, 0x2d, underline, ESC, 0x45, bold)
  }

  /** GS ! leaves bold and underline alone, which ESC ! would reset. */
  size(size: 'normal' | 'double'): this {
    this.doubled = size === 'double'
    return this.command(GS, 0x21, size === 'double' ? 0x11 : 0)
  }

  line(text = ''): this {
    const plain = withoutCommands(text)
    this.lines.push(plain)
    this.parts.push(toGbk(`${plain}\n`))
    return this
  }

  /** A line that ends in figures, which the printer would break wherever its paper ends. */
  figures(label: string, ...figures: Parts): this {
    const columns = this.doubled ? this.paperColumns / 2 : this.paperColumns
    const line = squeezed([label, ...figures], columns)
    if (line !== undefined) return this.line(line)
    const [first, ...rest] = figures
    const atRight = squeezed([' '.repeat(columns) + first, ...rest], columns)
    return this.line(label.trim()).line(atRight ?? figures.join('').trim())
  }

  /** The feed brings the last line past the knife, also where the printer has none. */
  cut(): this {
    return this.command(ESC, 0x64, 3, GS, 0x56, 0)
  }

  bytes(): Buffer {
    return Buffer.concat(this.parts)
  }
}
