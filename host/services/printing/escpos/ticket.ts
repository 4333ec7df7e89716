import { columnsOf, figureLines, toGbk } from '@/host/services/printing/columns'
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

  constructor(private readonly paperSize?: string | null) {}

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
    const columns = columnsOf(this.paperSize) / (this.doubled ? 2 : 1)
    for (const line of figureLines(columns, label, ...figures)) this.line(line)
    return this
  }

  /** The feed brings the last line past the knife, also where the printer has none. */
  cut(): this {
    return this.command(ESC, 0x64, 3, GS, 0x56, 0)
  }

  bytes(): Buffer {
    return Buffer.concat(this.parts)
  }
}
