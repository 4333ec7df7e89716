import { paperOf } from '@/common/papers'
import { figureLines, noticeLine, toGbk } from '@/host/services/printing/columns'
import { withoutCommands } from '@/host/services/printing/plainText'

const ESC = 0x1b
const GS = 0x1d

const ALIGNMENTS = { left: 0, center: 1 }

/** An ESC/POS document in the making: commands and lines in the order in which they print. */
export class Ticket {
  private readonly parts: Buffer[] = []
  /** The text alone, for the log. */
  readonly lines: string[] = []

  private doubled = false
  private readonly columns: number

  constructor(paperSize?: string | null) {
    this.columns = paperOf(paperSize).columns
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

  /** A line that ends in figures, which stay whole. */
  figures(label: string, ...figures: string[]): this {
    const columns = this.doubled ? Math.floor(this.columns / 2) : this.columns
    for (const line of figureLines(columns, label, ...figures)) this.line(line)
    return this
  }

  /** A line that may name a dish and its quantity. */
  noticeLine(text: string): this {
    for (const line of noticeLine(this.columns, text)) this.line(line)
    return this
  }

  /** Code 128. */
  barcode(text: string): this {
    const data = Buffer.from(`{B${text}`)
    this.command(GS, 0x68, 80, GS, 0x77, 2, GS, 0x48, 2)
    return this.command(GS, 0x6b, 73, data.length, ...data).line()
  }

  qrCode(text: string): this {
    const step = (...bytes: number[]) =>
      this.command(GS, 0x28, 0x6b, (bytes.length + 1) & 255, (bytes.length + 1) >> 8, 49, ...bytes)
    step(65, 50, 0)
    step(67, 6)
    step(69, 49)
    step(80, 48, ...Buffer.from(text))
    return step(81, 48).line()
  }

  /** The feed brings the last line past the knife, also where the printer has none. */
  cut(): this {
    return this.command(ESC, 0x64, 3, GS, 0x56, 0)
  }

  bytes(): Buffer {
    return Buffer.concat(this.parts)
  }
}
