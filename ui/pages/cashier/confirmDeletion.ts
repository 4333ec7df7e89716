import { yuanText } from '@/common/money'
import { dbQuery } from '@/ui/core/database'
import { confirmAction, type QuestionOptions } from '@/ui/core/dialogs'
import { inReservations } from '@/ui/core/staff/permissions'
import { readOrderDeposit } from '@/ui/lib/tables/deposits'

/** Asks before an open order goes for good. The deposit of its guests is not on their next bill. */
export async function confirmDeletion(
  orderNo: string,
  action: '清空' | '删除',
  question: string,
  options?: QuestionOptions,
): Promise<boolean> {
  const held = await readOrderDeposit(dbQuery, orderNo)
  const notice = held
    ? `\n押金 ${yuanText(held.deposit)} 不会抵扣之后的账单，${action}后${inReservations('退还')}`
    : ''
  return confirmAction(question + notice, options)
}
