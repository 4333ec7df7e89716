import { localNow } from '@/common/time'
import type { Signature } from '@/ui/lib/menu/stock'
import { getCurrentOperatorId, getCurrentOperatorName } from './user'

/** The signed-in employee, now. */
export const signature = (): Signature => ({
  operator_id: getCurrentOperatorId(),
  operator_name: getCurrentOperatorName(),
  created_at: localNow(),
})
