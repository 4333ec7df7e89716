import { dbQuery, dbRun } from '@/ui/core/database'
import { useHostEvent } from '@/ui/core/events'
import { useLoad } from '@/ui/core/loading'
import { readTables, type Table } from '@/ui/lib/tables/table'
import { reconcileTableStatuses } from '@/ui/lib/tables/tableStatus'
import { expireOverdueReservations } from './arrivals'
import { eachMinute } from './eachMinute'
import { hasCleared, runDailyOrderSweep } from './orderSweep'

/** The tables as they stand, once what earlier days and absent guests left behind is cleared. */
export function useTables() {
  async function loadTables(): Promise<Table[]> {
    void runDailyOrderSweep().then((swept) => hasCleared(swept) && load())
    await reconcileTableStatuses(dbRun)
    return readTables(dbQuery)
  }
  const { data: tables, loading, loaded, load } = useLoad('加载桌台失败：', loadTables, [])

  /** Only reads, and under no mask: nobody has asked for it. */
  const { load: readAgain } = useLoad(
    '加载桌台失败：',
    async () => {
      const found = await readTables(dbQuery)
      if (!loading.value) tables.value = found
    },
    undefined,
  )

  void load()
  void expireOverdueReservations().then((expired) => expired > 0 && load())
  useHostEvent('table:changed', load)
  eachMinute(readAgain)

  return { tables, loading, loaded }
}
