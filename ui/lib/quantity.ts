/** A Chinese keyboard may write "１２。５". */
const plainNumber = (typed: string) => typed.normalize('NFKC').replaceAll('。', '.').trim()

/** Reads a typed quantity ("3", "10*2", for weighed dishes "0.5"); null when it is none. */
export function parseQuantityInput(input: unknown, isWeighed: boolean): number | null {
  const text = typeof input === 'string' ? plainNumber(input) : ''
  const within = (value: number, least: number) => (value >= least && value <= 9999 ? value : null)
  const product = /^(\d+)\s*[*xX×]\s*(\d+)$/.exec(text)
  if (product) return within(Number(product[1]) * Number(product[2]), 1)
  if (!isWeighed) return within(Number.parseInt(text, 10), 1)
  return /^(\d+|\d*\.\d{1,3})$/.test(text) ? within(Number(text), 0.001) : null
}

/** Reads a typed amount of money; NaN when it is none. */
export function parseAmountInput(input: string): number {
  const text = plainNumber(input)
  return /^(\d+\.?\d*|\.\d+)$/.test(text) ? Number(text) : NaN
}
