export type SqlValue = string | number | null
export type SqlParams = SqlValue[]

/** One statement of a transaction list; fewer changed rows than `minChanges` undo the whole list. */
export interface GuardedStatement {
  sql: string
  params?: SqlParams
  minChanges?: number | null
  errorMessage?: string | null
}
