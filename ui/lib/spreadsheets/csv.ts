import type { CellValue } from './exportColumns'

/** A spreadsheet would run such a text as a formula; "-" and negative amounts are none. */
const isFormula = (text: string) => /^[=+\-@\t\r]/.test(text) && !/^-[\d.]*$/.test(text)

function harmless(value: CellValue): string {
  const text = String(value ?? '')
  return isFormula(text) ? `'${text}` : text
}

const quoted = (text: string) => `"${text.replaceAll('"', '""')}"`

export const csvCell = (value: CellValue) => quoted(harmless(value))

/** With the byte-order mark that Excel needs to read Chinese. */
export const csvText = (rows: CellValue[][]): string =>
  `\uFEFF${rows.map((row) => `${row.map(csvCell).join(',')}\r\n`).join('')}`

function leanCell(value: CellValue): string {
  const text = harmless(value)
  return /[",\r\n]/.test(text) ? quoted(text) : text
}

/** The form of the sales report: quotes only where needed, and line feeds between the lines. */
export const leanCsvText = (rows: CellValue[][]): string =>
  `\uFEFF${rows.map((row) => row.map(leanCell).join(',')).join('\n')}`
