import { messageOf } from '@/common/error'
import type { GuardedStatement, SqlValue } from '@/common/sql'
import { mayHoldSecret } from '@/host/utils/cloudSecrets'
import type { Connection } from './connection'

const passwordHash = /^s2\$|^[0-9a-f]{64}$/i

const masked = (value: SqlValue): SqlValue =>
  typeof value === 'string' && (passwordHash.test(value) || mayHoldSecret(value)) ? '***' : value

const shortfall = (changes: number, minChanges: number) =>
  `条件更新未生效（影响行数 ${changes}，要求至少 ${minChanges}）`

/** Runs the statements in one transaction; the first that fails undoes the whole list. */
export function runGuarded(db: Connection, statements: GuardedStatement[]): void {
  db.transaction(() => {
    statements.forEach(({ sql, params, minChanges, errorMessage }, index) => {
      const values = params ?? []
      try {
        const { changes } = db.prepare(sql).run(...values)
        if (minChanges != null && changes < minChanges) {
          throw new Error(errorMessage || shortfall(changes, minChanges))
        }
      } catch (error) {
        console.error(`[Transaction] 操作 ${index + 1}/${statements.length} 失败:`)
        console.error('[Transaction] SQL:', sql)
        console.error('[Transaction] Params:', values.map(masked))
        console.error(
          '[Transaction] Param types:',
          values.map((value, i) => `[${i}]:${typeof value} ${value === null ? '(null)' : ''}`),
        )
        console.error('[Transaction] Error:', messageOf(error))
        throw error
      }
    })
  })
}
