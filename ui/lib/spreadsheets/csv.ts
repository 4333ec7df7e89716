import type { CellValue } from './exportColumns'

/** A spreadsheet would run such a text as a formula; "-" and negative amounts are none. */
const isFormula = (text: string) => /^[=+\-@\t\r]/.test(text) && !/^-[\d.]*$/.test(text)

function csvCell(value: CellValue): string {
  const text = String(value ?? '')
  return `"${(isFormula(text) ? `'${text}` : text).replaceAll('"', '""')}"`
}

/** With the byte-order mark that Excel needs to read Chinese. */
export const csvText = (rows: CellValue[][]): string =>
  `\uFEFF${rows.map((row) => `${row.map(csvCell).join(',')}\r\n`).join('')}`
