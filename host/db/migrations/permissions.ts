import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import type { Log } from './helpers'

type Permissions = Record<string, unknown>

function append(list: unknown[], codes: string[]): void {
  list.push(...codes.filter((code) => !list.includes(code)))
}

/** Adds codes to a bucket of stored permissions; a bucket that is no list is replaced. */
export function addToBucket(permissions: Permissions, bucket: string, codes: string[]): void {
  const list = permissions[bucket]
  if (Array.isArray(list)) append(list, codes)
  else permissions[bucket] = [...codes]
}

/**
 * Gives existing accounts the codes that a newer role template has. Permissions that cannot be
 * read stay as they are.
 */
export function backfillPermissions(
  db: Connection,
  log: Log,
  plan: {
    roles: string[]
    /** What a plain list of codes receives. */
    codes: string[]
    /** What permissions in buckets receive. */
    addToObject: (permissions: Permissions) => void
    /** A list with "all" grants everything already. */
    leaveAll?: boolean
    /** Accounts without permissions get an object of their own. */
    fillEmpty?: boolean
  },
): void {
  const { roles, codes, addToObject, leaveAll = false, fillEmpty = true } = plan
  const employees = db
    .prepare(
      `SELECT id, permissions FROM employees WHERE role IN (${roles.map(() => '?').join(', ')})`,
    )
    .all<{ id: SqlValue; permissions: string | null }>(...roles)
  let written = 0
  for (const { id, permissions } of employees) {
    let stored: unknown
    try {
      stored = JSON.parse(permissions || (fillEmpty ? '{}' : ''))
    } catch {
      continue
    }
    if (stored === null || typeof stored !== 'object') continue
    const before = JSON.stringify(stored)
    if (!Array.isArray(stored)) addToObject(stored as Permissions)
    else if (!leaveAll || !stored.includes('all')) append(stored, codes)
    const after = JSON.stringify(stored)
    if (after === before) continue
    db.prepare('UPDATE employees SET permissions = ? WHERE id = ?').run(after, id)
    written++
  }
  if (written > 0) log(`✓ 已为 ${written} 个账号补充权限`)
}
