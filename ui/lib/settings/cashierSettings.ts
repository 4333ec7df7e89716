/*
 * Turns eight system settings into one typed object. `keys` limits what is read, and both the
 * stored values and the defaults pass through `cashierSettingsOf`, so the two results have the
 * same shape.
 */
import type { QueryRows } from '@/common/sql'
import { pick, readSettings, valuesOf, type Values } from './fields'
import { systemKeys } from './keys'

export interface StockSettings {
  enabled: boolean
  stock_shortage_action: 'allow' | 'forbid'
  stock_warning_threshold: number
  auto_reduce_stock?: boolean
}

interface CashierSettings {
  stock: Required<StockSettings>
  dishTagsEnabled: boolean
  cashierSize: string
  storeStatus: string
  statusMessage: string
}

const keys = pick(
  systemKeys,
  'enable_stock',
  'auto_reduce_stock',
  'stock_shortage_action',
  'stock_warning_threshold',
  'enable_dish_tags',
  'cashier_size',
  'store_status',
  'status_message',
)

/**
 * A stored shortage action other than 'forbid' counts as 'allow', so the union type holds whatever
 * text was stored.
 */
const cashierSettingsOf = (stored: Values<typeof keys>): CashierSettings => ({
  stock: {
    enabled: stored.enable_stock,
    auto_reduce_stock: stored.auto_reduce_stock,
    stock_shortage_action: stored.stock_shortage_action === 'forbid' ? 'forbid' : 'allow',
    stock_warning_threshold: stored.stock_warning_threshold,
  },
  dishTagsEnabled: stored.enable_dish_tags,
  cashierSize: stored.cashier_size,
  storeStatus: stored.store_status,
  statusMessage: stored.status_message,
})

/**
 * Builds a new object at each call, so callers do not share one.
 */
export const defaultCashierSettings = (): CashierSettings => cashierSettingsOf(valuesOf(keys))

export const loadCashierSettings = async (query: QueryRows): Promise<CashierSettings> =>
  cashierSettingsOf(await readSettings(query, keys))
