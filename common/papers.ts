import { readRecord } from './json'

interface Paper {
  /** In millimetres, as the height. */
  width: number
  height: number
  /** What a line of text takes up on a receipt printer. */
  columns: number
}

/** A roll has no end; its pages get this height. */
const roll = (width: number, columns: number): Paper => ({ width, height: 300, columns })

/** The papers by the names under which a printer's row has them. */
export const usualRolls = {
  '58mm': roll(58, 32),
  '80mm': roll(80, 48),
  // Impact printers take it, and their type is wider.
  '76mm': roll(76, 32),
}
export const rareRolls = { '78mm': roll(78, 48), '57mm': roll(57, 32), '44mm': roll(44, 22) }
export const sheets = { A4: { width: 210, height: 297, columns: 48 } }

const papers: Record<string, Paper | undefined> = { ...usualRolls, ...rareRolls, ...sheets }

/** A character is 1.5 mm wide, and a printer leaves 5 mm free at each side. */
function ownSize(width: number, height: number): Paper {
  const listed = Object.values(papers).find((paper) => paper?.width === width)
  const columns = listed?.columns ?? Math.max(1, Math.floor((width - 10) / 1.5))
  return { width, height, columns }
}

/** How a row has a chosen paper; the sides are those of a custom one. */
export const storedPaper = (name: string, width: number, height: number): string =>
  name === 'custom' ? JSON.stringify({ size: name, width, height }) : name

/** The paper that a text means: a name, a label's size ("37.5x25mm") or a custom one. */
export function paperOf(size?: string | null): Paper {
  const usual = usualRolls['80mm']
  if (!size) return usual
  const custom = readRecord(size)
  if (custom.size === 'custom') {
    return ownSize(Number(custom.width) || usual.width, Number(custom.height) || usual.height)
  }
  const label = /^(\d+(?:\.\d+)?)x(\d+(?:\.\d+)?)mm$/i.exec(size)
  if (label) return ownSize(Number(label[1]), Number(label[2]))
  return papers[size] ?? usual
}
