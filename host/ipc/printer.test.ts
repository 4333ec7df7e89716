/*
 * Calls the printer handlers where there is no window or printer to work with. Channels that act
 * on something must answer a failure with a text, while device scans must succeed and return their
 * log.
 */
import { beforeEach, expect, test, vi } from 'vitest'
import { printerHandlers } from './printer'

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})

/**
 * These can succeed with nothing found, so the failure test leaves them out; a channel added to
 * the handlers is tested there unless listed here.
 */
const searches = [
  'print:checkUSBAvailability',
  'print:discoverAllDevices',
  'print:discoverAllDevicesEnhanced',
  'print:discoverBonjourPrinters',
  'print:getLocalIPs',
  'print:getUSBPrinters',
  'print:getWindowsPrintersWMI',
]

// Without a window, a printer maker's module and a request there is nothing to succeed with.
test.each(Object.keys(printerHandlers).filter((channel) => !searches.includes(channel)))(
  '%s answers what it cannot do',
  async (channel) => {
    // The cast drops the parameters so that each handler can be called without a request.
    const handler = printerHandlers[channel as keyof typeof printerHandlers] as () => unknown
    expect(await handler()).toEqual(
      expect.objectContaining({ success: false, error: expect.stringMatching(/./) }),
    )
  },
)

test.each(['print:discoverAllDevices', 'print:discoverAllDevicesEnhanced'] as const)(
  '%s succeeds whatever it finds, and keeps its log',
  async (channel) => {
    const reply = await printerHandlers[channel]({ useBonjour: false })
    const message = expect.stringContaining('========== 扫描完成')
    expect(reply).toMatchObject({ success: true, data: { system: expect.any(Array) } })
    // The closing summary must be the last line of the log.
    expect(reply.logs.at(-1)).toMatchObject({ level: 'INFO', message })
  },
)
