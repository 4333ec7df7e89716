import type { QueryRows } from '@/common/sql'
import { readRows } from '@/ui/lib/read'

export interface StockSettings {
  enabled: boolean
  stock_shortage_action: 'allow' | 'forbid'
  stock_warning_threshold: number
  auto_reduce_stock?: boolean
}

export interface CashierSettings {
  stock: Required<StockSettings>
  dishTagsEnabled: boolean
  cashierSize: string
  storeStatus: string
  statusMessage: string
}

const readSettings = (settings: Map<string, string | null>): CashierSettings => {
  const text = (key: string, otherwise: string) => settings.get(key) || otherwise
  const threshold = Number.parseInt(text('stock_warning_threshold', ''), 10)
  return {
    stock: {
      enabled: settings.get('enable_stock') !== 'false',
      auto_reduce_stock: settings.get('auto_reduce_stock') === 'true',
      stock_shortage_action:
        settings.get('stock_shortage_action') === 'forbid' ? 'forbid' : 'allow',
      stock_warning_threshold: Number.isNaN(threshold) ? 10 : threshold,
    },
    dishTagsEnabled: settings.get('enable_dish_tags') === 'true',
    cashierSize: text('cashier_size', 'standard'),
    storeStatus: text('store_status', 'open'),
    statusMessage: text('status_message', ''),
  }
}

export const defaultCashierSettings = (): CashierSettings => readSettings(new Map())

export async function loadCashierSettings(query: QueryRows): Promise<CashierSettings> {
  const rows = await readRows<{ key: string; value: string | null }>(
    query,
    `SELECT key, value FROM settings
     WHERE key IN ('enable_stock', 'auto_reduce_stock', 'stock_shortage_action',
       'stock_warning_threshold', 'enable_dish_tags', 'cashier_size', 'store_status',
       'status_message')`,
  )
  return readSettings(new Map(rows.map((row) => [row.key, row.value])))
}
