import { log } from '@/host/services/sync/log'
import type { Applier } from './rows'

/** An applier whose rows the log calls `name`, or by their table. */
export const applier = (apply: Applier['apply'], name?: string): Applier => ({
  apply,
  withoutId: (table) => log.warn(`${name ?? `${table} `}下行缺 id，跳过`),
  failure: (table, id) => `${name ?? `${table} `}下行落库失败 id=${id}:`,
})

/** For rows that the store's tills make, and that head office only passes on. */
export const tillRowApplier = (apply: Applier['apply'], name: string): Applier => ({
  ...applier(apply, name),
  outerVersion: true,
})
