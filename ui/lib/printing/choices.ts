/**
 * Builds option lists: choicesOf makes string values from the keys of a record, while plainChoices
 * keeps each value's own type.
 */
export interface Choice {
  value: string | number | boolean
  label: string
}

/**
 * Object.entries puts integer-like keys first, in ascending order, whatever order they are written
 * in.
 */
export const choicesOf = (labels: Record<string, string>): Choice[] =>
  Object.entries(labels).map(([value, label]) => ({ value, label }))

/** Values that are their own labels, some with a remark. */
export const plainChoices = (
  values: (string | number)[],
  remarks: Record<string | number, string> = {},
) => values.map((value): Choice => ({ value, label: `${value}${remarks[value] ?? ''}` }))

export const baudRates = [9600, 19200, 38400, 57600, 115200]

export const alignments = choicesOf({ left: '左对齐', center: '居中', right: '右对齐' })
