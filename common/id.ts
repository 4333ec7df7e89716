/**
 * A row's id. Head office gives 64-bit ids, so one above 2^53 travels as decimal text:
 * compare ids with `sameId` and never calculate with them.
 */
export type Id = number | string

export const sameId = (a: Id | null | undefined, b: Id | null | undefined): boolean =>
  a != null && b != null && String(a) === String(b)
