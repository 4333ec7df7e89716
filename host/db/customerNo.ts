import { customerNoPrefixes, type CustomerType } from '@/common/customerNo'
import { getTodayLocalDate } from '@/common/time'
import { run } from '.'
import { readSetting } from './readSetting'

const saveSetting = (key: string, value: string) =>
  run('UPDATE settings SET value = ?, updated_at = CURRENT_TIMESTAMP WHERE key = ?', [value, key])

/** Draws the next pickup number; the sequences of all types restart with each local day. */
export function nextCustomerNo(requested?: CustomerType) {
  const date = getTodayLocalDate()
  const type = requested === 'member' || requested === 'reservation' ? requested : 'walk_in'
  const prefix = readSetting(`customer_no_prefix_${type}`) || customerNoPrefixes[type]
  if (readSetting('customer_no_last_date') !== date) {
    run(`UPDATE settings SET value = '0', updated_at = CURRENT_TIMESTAMP
      WHERE key GLOB 'customer_no_sequence_*'`)
    saveSetting('customer_no_last_date', date)
  }
  const sequenceKey = `customer_no_sequence_${type}`
  const sequence = (Number.parseInt(readSetting(sequenceKey) ?? '', 10) || 0) + 1
  const customerNo = prefix + String(sequence).padStart(4, '0')
  saveSetting(sequenceKey, String(sequence))
  console.log(
    `[CustomerNo] 生成顾客编号: ${customerNo} (类型: ${type}, 日期: ${date}, 序列: ${sequence})`,
  )
  return { customerNo, sequence, date, type, prefix }
}
