import { readRecord } from '../../common/json'

/** A paper size as it is stored or sent: a roll ("80mm"), a label ("30x40mm"), "A4", a record. */
export type PageSize =
  string | { width?: number; height?: number; unit?: string; size?: string } | null

/** Thousandths of a millimetre. */
export interface Microns {
  width: number
  height: number
}

const rollPixels: Record<string, number> = {
  '44mm': 166,
  '57mm': 215,
  '58mm': 219,
  '76mm': 287,
  '78mm': 295,
  '80mm': 302,
}

const millimetres = (width: number, height: number): Microns => ({
  width: width * 1000,
  height: height * 1000,
})

/** Pixels are those of a page, 96 to the inch. */
export const convertPixelsToMicrons = (pixels: number): number => Math.ceil(pixels * 264.5833)

export function parsePaperSizeInMicrons(pageSize?: PageSize): Microns {
  if (typeof pageSize === 'string') {
    const custom = readRecord(pageSize)
    if (custom.size === 'custom') return parsePaperSizeInMicrons(custom)
    if (pageSize === 'A4') return millimetres(210, 297)
    const label = /^(\d+)x(\d+)mm$/i.exec(pageSize)
    if (label) return millimetres(Number(label[1]), Number(label[2]))
    return millimetres(pageSize in rollPixels ? parseInt(pageSize) : 80, 300)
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

/** The same sizes in the pixels of a page. */
export function parsePaperSize(pageSize?: PageSize): { width: number; height: number } {
  if (typeof pageSize === 'string') return { width: rollPixels[pageSize] ?? 302, height: 1200 }
  return { width: pageSize?.width ?? 302, height: pageSize?.height ?? 1200 }
}

/** The time limit of a page print in milliseconds, from the callers' base. */
export const getPrintTimeout = (base = 10): number => base * 400 + 200
