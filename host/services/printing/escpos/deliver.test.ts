import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { startFakePrinter } from '@/testing/fakes/printer'
import { until } from '@/testing/timers'
import { deliver } from './deliver'

type Printer = Awaited<ReturnType<typeof startFakePrinter>>

const printers: Printer[] = []
const start = async (...behaviour: Parameters<typeof startFakePrinter>) => {
  const printer = await startFakePrinter(...behaviour)
  printers.push(printer)
  return printer
}
const ticket = Buffer.from('ticket')

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}))
afterEach(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  await Promise.all(printers.splice(0).map((printer) => printer.close()))
})

describe('a network printer', () => {
  test('that is off is a failure', async () => {
    const printer = await start()
    await printer.close()
    await expect(deliver(printer.config, ticket)).rejects.toThrow(
      `打开打印机失败: connect ECONNREFUSED 127.0.0.1:${printer.config.port}`,
    )
  })

  test.each(['hangs up', 'resets'] as const)('that %s on connecting is a failure', async (how) => {
    const printer = await start(how)
    await expect(deliver(printer.config, ticket)).rejects.toThrow(/^(打印数据发送|打开打印机)失败/)
  })

  test('that never closes has printed', async () => {
    const printer = await start('never closes')
    await deliver(printer.config, ticket)
    expect(printer.jobs).toEqual([ticket])
  })

  test('that never reads is given up, and takes the next job', async () => {
    const printer = await start('never reads')
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const stuck = deliver(printer.config, Buffer.alloc(30_000_000, 'x'), '发送命令失败: ')
    const reply = expect(stuck).rejects.toThrow('发送命令失败: 发送打印数据 超时 (10000ms)')
    await until(() => printer.mostAtOnce === 1)
    await vi.advanceTimersByTimeAsync(10_000)
    await reply
    vi.useRealTimers()
    await deliver(printer.config, ticket)
  })
})

describe('jobs at the same time', () => {
  test('go one after another on one device, side by side on two', async () => {
    const [kitchen, bar] = await Promise.all([start(), start()])
    const jobs = ['one', 'two', 'three'].map((text) => Buffer.from(text))
    const inKitchen = Promise.all(jobs.map((job) => deliver(kitchen.config, job)))
    await deliver(bar.config, ticket)
    expect(kitchen.jobs.length).toBeLessThan(jobs.length)
    await inKitchen
    expect(kitchen.jobs).toEqual(jobs)
    expect(kitchen.mostAtOnce).toBe(1)
    expect(bar.jobs).toEqual([ticket])
  })
})
