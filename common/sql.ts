export type SqlValue = string | number | null
export type SqlParams = SqlValue[]

/** One statement of a transaction list; fewer changed rows than `minChanges` undo the whole list. */
export interface GuardedStatement {
  sql: string
  params?: SqlParams
  minChanges?: number | null
  errorMessage?: string | null
}

/** The shape of the pages' `dbQuery`, handed to business rules that have to read. */
export type QueryRows = <Row>(
  sql: string,
  params?: SqlParams,
) => Promise<{ success: boolean; data?: Row[]; error?: string }>
