/*
 * Draws today's next customer number in a transaction, then reads the number, its sequence and its
 * prefix back with a query for the same type.
 */
import { drawCustomerNo, drawnCustomerNo, type CustomerType } from '@/common/customerNo'
import { getTodayLocalDate } from '@/common/time'
import { get, transaction } from '.'

export function nextCustomerNo(requested?: CustomerType) {
  const date = getTodayLocalDate()
  // Anything but the two named types, a missing one included, counts as `walk_in`.
  const type = requested === 'member' || requested === 'reservation' ? requested : 'walk_in'
  transaction(drawCustomerNo(type, date))
  const drawn = drawnCustomerNo(type)
  const { customerNo, sequence, prefix } = get<
    Record<'customerNo' | 'prefix', string> & { sequence: number }
  >(
    `SELECT ${drawn.customerNo} AS customerNo, ${drawn.sequence} AS sequence, ${drawn.prefix} AS prefix`,
  )!
  console.log(
    `[CustomerNo] 生成顾客编号: ${customerNo} (类型: ${type}, 日期: ${date}, 序列: ${sequence})`,
  )
  return { customerNo, sequence, date, type, prefix }
}
