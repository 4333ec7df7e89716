import type { Id } from '@/common/id'
import type { GuardedStatement } from '@/common/sql'
import { isOpenSql } from '@/ui/lib/sql'
import { occupyFreeTableStatement, releaseTableStatement } from './tableStatus'

export const buildTransferStatements = (from: Id, to: Id, now: string): GuardedStatement[] => [
  occupyFreeTableStatement(to),
  {
    sql: `UPDATE orders SET table_id = ?, updated_at = ? WHERE table_id = ? AND ${isOpenSql}`,
    params: [to, now, from],
    minChanges: 1,
    errorMessage: '源桌台没有进行中订单（可能已结账），无法转台',
  },
  releaseTableStatement(from),
]
