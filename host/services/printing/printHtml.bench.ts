/*
 * Measures how long a page with twenty dishes takes from its dispatch until the printing system
 * has accepted it. The job goes through the real browser and CUPS to a virtual printer, and is
 * skipped where no test printer can be had.
 */
import { bench, describe, vi } from 'vitest'
import { hasTestPrinter } from '@/scripts/testPrinter'
import { migratedDatabase } from '@/testing/database'
import { startVirtualPrinter } from '@/testing/fakes/systemPrinter'
import { dispatchPrintJob } from './printDispatcher'

describe.runIf(hasTestPrinter())('page printing', async () => {
  // A skipped block still has its body run to collect the tests, so without this return the
  // virtual printer would be started anyway.
  if (!hasTestPrinter()) return
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const printer = await startVirtualPrinter('POS80')
  vi.stubEnv('CUPS_SERVER', printer.socket)
  const db = migratedDatabase()
  const printerId = db
    .prepare(
      "INSERT INTO printers (name, type, print_mode, device_name) VALUES ('前台', 'thermal', 'html', 'POS80')",
    )
    .run().lastInsertRowid

  const row = '<tr><td>红烧牛肉面</td><td>x2</td><td>¥56.00</td></tr>'
  const html = `<!doctype html><html><head><meta charset="utf-8"></head>
    <body><h1>小馆</h1><table>${row.repeat(20)}</table></body></html>`

  bench(
    'a receipt from its dispatch to the system’s spooler (goal: under a second)',
    async () => {
      const result = await dispatchPrintJob(db, { printerId, html })
      // The dispatcher answers failures instead of throwing, and a quick refusal would otherwise
      // count as a fast print.
      if (!result.success) throw new Error(result.error)
    },
    {
      time: 0,
      iterations: 10,
      warmupTime: 0,
      warmupIterations: 1,
      // Teardown runs after the warm-up too, and the printer must stay open for the measured runs
      // that follow.
      teardown: (_task, mode) => (mode === 'run' ? printer.close() : undefined),
    },
  )
})
