import { paperOf } from '@/common/papers'
import type { PaperSize } from '@/shell/windowsPrinters'

/** A paper as it is stored or sent: a text that `paperOf` reads, or a record. */
export type PageSize =
  string | { width?: number; height?: number; unit?: string; size?: string } | null

const fromMillimetres = ({ width, height }: PaperSize): PaperSize => ({
  width: Math.round(width * 1000),
  height: Math.round(height * 1000),
})

/** Pixels are those of a page, 96 to the inch. */
export const convertPixelsToMicrons = (pixels: number): number => Math.ceil(pixels * 264.5833)

/** In pixels; what a record leaves out is that of a roll. */
export function parsePaperSize(pageSize?: PageSize): PaperSize {
  const isNamed = !pageSize || typeof pageSize === 'string'
  const roll = paperOf(isNamed ? pageSize : undefined)
  const { width = null, height = null } = isNamed ? {} : pageSize
  return { width: width ?? Math.round((roll.width * 96) / 25.4), height: height ?? 1200 }
}

export function parsePaperSizeInMicrons(pageSize?: PageSize): PaperSize {
  if (!pageSize || typeof pageSize === 'string') return fromMillimetres(paperOf(pageSize))

  const { width, height, unit, size } = pageSize
  const usual = paperOf()
  const inMillimetres = () =>
    fromMillimetres({ width: width || usual.width, height: height || usual.height })
  if (unit === 'mm' || size === 'custom') return inMillimetres()
  if ((width ?? height ?? 0) > 1000) return { width: width ?? 80_000, height: height ?? 300_000 }
  if (width != null && height != null && width <= 200 && height <= 200) return inMillimetres()
  const pixels = parsePaperSize(pageSize)
  return {
    width: convertPixelsToMicrons(pixels.width),
    height: convertPixelsToMicrons(pixels.height),
  }
}

/** The time limit of a page print in milliseconds, from the callers' base. */
export const getPrintTimeout = (base = 10): number => base * 400 + 200
