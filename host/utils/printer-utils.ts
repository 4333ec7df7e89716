import { readRecord } from '@/common/json'
import type { PaperSize } from '@/shell/windowsPrinters'

/** A paper size as it is stored or sent: a roll ("80mm"), a label ("30x40mm"), "A4", a record. */
export type PageSize =
  string | { width?: number; height?: number; unit?: string; size?: string } | null

const rolls = ['44mm', '57mm', '58mm', '76mm', '78mm', '80mm']

const millimetres = (width: number, height: number): PaperSize => ({
  width: width * 1000,
  height: height * 1000,
})

/** Pixels are those of a page, 96 to the inch. */
const convertPixelsToMicrons = (pixels: number): number => Math.ceil(pixels * 264.5833)

export function parsePaperSizeInMicrons(pageSize?: PageSize): PaperSize {
  if (typeof pageSize === 'string') {
    const custom = readRecord(pageSize)
    if (custom.size === 'custom') return parsePaperSizeInMicrons(custom)
    if (pageSize === 'A4') return millimetres(210, 297)
    const label = /^(\d+)x(\d+)mm$/i.exec(pageSize)
    if (label) return millimetres(Number(label[1]), Number(label[2]))
    return millimetres(rolls.includes(pageSize) ? parseInt(pageSize) : 80, 300)
  }
  if (!pageSize) return millimetres(80, 300)

  const { width, height, unit, size } = pageSize
  if (unit === 'mm' || size === 'custom') return millimetres(width || 80, height || 300)
  if ((width ?? height ?? 0) > 1000) return { width: width ?? 80_000, height: height ?? 300_000 }
  if (width != null && height != null && width <= 200 && height <= 200) {
    return millimetres(width || 80, height || 300)
  }
  return {
    width: convertPixelsToMicrons(width ?? 302),
    height: convertPixelsToMicrons(height ?? 1200),
  }
}

/** The time limit of a page print in milliseconds, from the callers' base. */
export const getPrintTimeout = (base: number): number => base * 400 + 200
