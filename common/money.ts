/** Rounds to `digits` places, halves upwards (also below zero); an absent value counts as 0. */
export function roundTo(value: number | string | null | undefined, digits = 2): number {
  if (value == null) return 0
  const factor = 10 ** digits
  return Math.round(Number(value) * factor) / factor
}

export const toFen = (yuan: number | string | null | undefined): number =>
  Math.round(Number(yuan ?? 0) * 100)

export const toYuan = (fen: number): number => fen / 100

/** Weighed quantities and stock carry three places. */
export const roundQuantity = (quantity: number): number => roundTo(quantity, 3)

export function formatAmount(value: number | string | null | undefined, digits = 2): string {
  return value == null ? '0.00' : roundTo(value, digits).toFixed(digits)
}

export const yuanText = (amount: number | string | null | undefined): string =>
  `¥${formatAmount(amount)}`

export const fenText = (fen: number): string => yuanText(toYuan(fen))
