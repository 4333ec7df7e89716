/*
 * Reads the few settings that a checkout depends on, with one key list deciding both what is read
 * and the type of the result.
 */
import type { QueryRows } from '@/common/sql'
import type { OnlinePayMethod } from '@/ui/lib/payMethods'
import { pick, readSettings, valuesOf, type Values } from '@/ui/lib/settings/fields'
import { cashierKeys, memberKeys, systemKeys } from '@/ui/lib/settings/keys'

/**
 * A key added here also appears in `CheckoutSettings`.
 */
const keys = {
  ...pick(systemKeys, 'enable_stock', 'auto_reduce_stock', 'stock_shortage_action'),
  ...pick(memberKeys, 'enable_points', 'points_ratio'),
  ...pick(memberKeys, 'enable_auto_upgrade', 'member_upgrade_rules'),
  ...pick(cashierKeys, 'auto_print_label'),
}

export type CheckoutSettings = Values<typeof keys>

/**
 * A failed read is logged and answered with what `valuesOf` gives for the keys, so it doesn't stop
 * the sale. `readStoreQrCode` has no such fallback and passes its error on.
 */
export async function readCheckoutSettings(query: QueryRows): Promise<CheckoutSettings> {
  try {
    return await readSettings(query, keys)
  } catch (error) {
    console.error('加载系统设置失败:', error)
    return valuesOf(keys)
  }
}

/** A picture of megabytes, for which only a sale in its channel should wait. */
export async function readStoreQrCode(query: QueryRows, channel: OnlinePayMethod) {
  // `as const` keeps the key's literal type, which lets the result be indexed by it.
  const key = `${channel}_qrcode` as const
  return (await readSettings(query, pick(cashierKeys, key)))[key]
}
