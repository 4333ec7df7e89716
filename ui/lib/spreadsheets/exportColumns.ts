export type CellValue = string | number | boolean | null | undefined

/** One column of an exported list. */
export interface ExportColumn {
  header: string
  key: string
  /** Read when the value under `key` is missing. */
  altKey?: string
  /** In characters. */
  width?: number
  // A method, so that a page may name the types that its records have.
  format?(value: unknown, record: object): CellValue
}

const field = (record: object, key: string) => (record as Record<string, CellValue>)[key]

const valueOf = (record: object, { key, altKey }: ExportColumn) =>
  field(record, key) ?? (altKey ? field(record, altKey) : undefined)

/** Excel refuses a whole workbook for one longer text. */
const longestText = 32_767

/** A workbook leaves the cell of a plain 0 empty. */
export const workbookRows = (records: object[], columns: ExportColumn[]): CellValue[][] => [
  columns.map(({ header }) => header),
  ...records.map((record) =>
    columns.map((column) => {
      const value = valueOf(record, column)
      const cell = column.format ? column.format(value, record) : value || null
      return typeof cell === 'string' ? cell.slice(0, longestText) : cell
    }),
  ),
]

export const prepareExportData = (records: object[], columns: ExportColumn[]) => ({
  headers: columns.map(({ header }) => header),
  rows: records.map((record) =>
    columns.map((column) => {
      const value = valueOf(record, column)
      return column.format ? column.format(value, record) : (value ?? '')
    }),
  ),
})

/** What the export dialog shows of a cell before anything is written. */
export function previewCell(record: object, column: ExportColumn): CellValue {
  const value = field(record, column.key)
  return column.format ? column.format(value, record) : (value ?? '')
}
