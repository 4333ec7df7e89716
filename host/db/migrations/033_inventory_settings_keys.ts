/*
 * Removes two old setting keys and adds four stock settings through addSetting.
 */
import type { Connection } from '@/host/db/connection'
import { addSetting, change, logOf, type SettingRow } from './helpers'

const log = logOf('033')

/**
 * Values are text even for booleans and numbers; the third entry names the type.
 */
const settings: SettingRow[] = [
  ['enable_stock', 'true', 'boolean', '启用库存管理（总开关，关闭后结账不扣减库存）'],
  ['auto_reduce_stock', 'false', 'boolean', '结账时自动扣减库存'],
  ['stock_shortage_action', 'allow', 'string', '库存不足控制：allow允许超卖/forbid禁止结账'],
  ['stock_warning_threshold', '10', 'number', '库存预警阈值'],
]

export function up(db: Connection): void {
  // The values under the old keys are not carried over to the new ones.
  change(db, "DELETE FROM settings WHERE key IN ('enable_inventory', 'auto_deduct_stock')")
  for (const setting of settings) addSetting(db, setting, "datetime('now', 'localtime')")
  log('✓ 库存设置项已统一')
}
