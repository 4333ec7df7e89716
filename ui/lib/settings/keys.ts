import { customerNoPrefixes } from '@/common/customerNo'
import type { Id } from '@/common/id'
import { isRecord } from '@/common/json'
import { dailyHours, weeklyHours } from './businessHours'
import { decimal, list, onByDefault, onIfTrue, onUnlessFalse, text, whole } from './fields'
import { defaultHotkeys } from './hotkeys'

/* The keys that the settings page edits, by tab, each with its default. The till reads them here too. */

const aboveZero = (value: number) => value > 0

export const storeKeys = {
  store_name: text(),
  store_phone: text(),
  store_address: text(),
  store_description: text(),
  business_hours_mode: text('unified'),
  business_hours: dailyHours,
  business_hours_weekly: weeklyHours,
}

export const systemKeys = {
  currency_symbol: text('¥'),
  tax_rate: decimal(0),
  decimal_places: whole(2),
  auto_launch: onByDefault,
  auto_lock: onIfTrue,
  lock_timeout: whole(15),
  enable_dish_tags: onIfTrue,
  enable_member: onUnlessFalse,
  enable_stock: onUnlessFalse,
  auto_reduce_stock: onIfTrue,
  stock_shortage_action: text('allow'),
  stock_warning_threshold: decimal(10),
  reservation_expire_hours: decimal(2, aboveZero),
  store_status: text('open'),
  status_message: text(),
  font_size: text('medium'),
  cashier_size: text('standard'),
  theme: text('default'),
}

export const cashierKeys = {
  default_payment: text('cash'),
  allow_wipe_zero: onUnlessFalse,
  wipe_zero_method: text('round'),
  allow_pending: onUnlessFalse,
  allow_refund: onUnlessFalse,
  refund_require_password: onUnlessFalse,
  auto_print_label: onIfTrue,
  quick_amounts: list([10, 20, 50, 100, 200, 500], Number.isFinite),
  enable_hotkey: onUnlessFalse,
  hotkey_config: list(defaultHotkeys, isRecord, '加载快捷键配置失败:'),
  wechat_qrcode: text(),
  alipay_qrcode: text(),
}

/** Each level is stored, with only what the store has set: the rest follows head office. */
export interface UpgradeRule {
  level_id: Id
  level_name: string
  /** Null for a level that no consumption reaches. */
  required_amount?: number | null
  /** Tenths. Only shown: a sale takes the discount of the level itself. */
  discount?: number
}

export const defaultGreeting = '祝您生日快乐！今天消费享受特别折扣！'

export const memberKeys = {
  birthday_privilege_enabled: onUnlessFalse,
  birthday_discount: decimal(8.8),
  birthday_gift_points: whole(100),
  birthday_reminder_enabled: onUnlessFalse,
  birthday_reminder_days: whole(7),
  birthday_message: text(defaultGreeting),
  enable_points: onByDefault,
  points_ratio: decimal(1, aboveZero),
  points_deduction_ratio: decimal(100, aboveZero),
  enable_auto_upgrade: onIfTrue,
  member_upgrade_rules: list<UpgradeRule>([], isRecord, '解析升级规则失败:'),
}

export const customerNoKeys = {
  customer_no_label: text('取餐号'),
  customer_no_prefix_walk_in: text(customerNoPrefixes.walk_in),
  customer_no_prefix_member: text(customerNoPrefixes.member),
  customer_no_prefix_reservation: text(customerNoPrefixes.reservation),
}

/** The host counts these on with every sale, so no form may write back what it has loaded. */
export const customerNoCounters = {
  customer_no_sequence_walk_in: whole(0),
  customer_no_sequence_member: whole(0),
  customer_no_sequence_reservation: whole(0),
  customer_no_last_date: text(),
}

const oneOrZero = { ...onByDefault, write: (on: boolean) => (on ? '1' : '0') }

export const callNumberKeys = {
  call_number_enabled: oneOrZero,
  call_number_template: text('请，{number} 号顾客，取餐'),
  call_number_voice_name: text(),
  call_number_rate: decimal(1, aboveZero),
  call_number_pitch: decimal(1, aboveZero),
  call_number_volume: decimal(1),
  call_number_repeat_count: whole(2),
  call_number_repeat_interval: whole(800, aboveZero),
  call_number_show_on_customer_screen: oneOrZero,
}

export const KEEP_FOREVER = -1

export const logKeys = {
  log_retention_days: whole(365, (days) => days > 0 || days === KEEP_FOREVER),
}

export const backupKeys = { last_backup_time: text() }
