import iconv from 'iconv-lite'
import { withoutCommands } from './plainText'

/** GBK has only the wide yen sign, and this tick. */
export const toGbk = (text: string): Buffer =>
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

/** A line that ends in figures, or two: the printer would break it wherever its paper ends. */
export function figureLines(columns: number, label: string, ...figures: Parts): string[] {
  const line = squeezed([label, ...figures], columns)
  if (line !== undefined) return [line]
  const [first, ...rest] = figures
  const atRight = squeezed([' '.repeat(columns) + first, ...rest], columns)
  return [label.trim(), atRight ?? figures.join('').trim()]
}

/** How a notice names a dish and its quantity. */
const DISH_LINE = /^(.+)( [x×] ?[\d.]+)$/

export function noticeLine(columns: number, text: string): string[] {
  const [, dish, quantity] = DISH_LINE.exec(text) ?? []
  return quantity ? figureLines(columns, dish, quantity) : [text]
}
