interface Allowed {
  min?: number
  max?: number
  precision?: number
}

/** What the field allows, when it can't keep the typed number as it is. */
export function faultOf(
  { value: typed, validity }: Pick<HTMLInputElement, 'value' | 'validity'>,
  { min = -Infinity, max = Infinity, precision }: Allowed,
): string {
  const value = Number(typed)
  if (validity.badInput) return '请输入数字'
  if (typed === '') return ''
  if (value > max) return `最多 ${max}`
  if (value < min) return `最少 ${min}`
  if (precision === undefined || Number(value.toFixed(precision)) === value) return ''
  return precision ? `最多${'零一两三'[precision]}位小数` : '请输入整数'
}
