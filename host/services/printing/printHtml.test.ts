/*
 * Checks page printing in two ways. Where a test printer is available, pages go through the real
 * browser and CUPS to a virtual printer, whose picture and queue are then examined. The remaining
 * tests replace the shell's functions and use fake timers to reach the time limits without
 * waiting. The real part comes first, because the mocks set later are not restored here.
 */
import { execFileSync } from 'node:child_process'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { hasTestPrinter } from '@/scripts/testPrinter'
import * as shell from '@/shell/printing'
import { startVirtualPrinter } from '@/testing/fakes/systemPrinter'
import { printHtmlWindow } from './printHtml'

describe.runIf(hasTestPrinter())('on a system printer', () => {
  let printer: Awaited<ReturnType<typeof startVirtualPrinter>>
  beforeAll(async () => {
    printer = await startVirtualPrinter('前台小票')
    // Points the CUPS client at the virtual printer's socket, for the code under test as well as
    // for the command line tools below.
    vi.stubEnv('CUPS_SERVER', printer.socket)
  })
  afterAll(() => {
    vi.unstubAllEnvs()
    printer.close()
  })

  test.each([
    ['a receipt', '80mm', 80, 300],
    ['a label', '30x40mm', 30, 40],
  ])('%s fills its paper, and nothing is cut', async (_what, pageSize, width, height) => {
    // The frame's border covers the strip from 2 to 3 mm inside each edge of the paper, so its
    // middle lies at 2.5 mm.
    const frame = `position: absolute; left: 2mm; top: 2mm; box-sizing: border-box;
      width: ${width - 4}mm; height: ${height - 4}mm; border: 1mm solid`
    // Sixty digits without a place to break don't fit the frame's width. A page scaled down to
    // hold them would move the frame away from the points measured below.
    const remark = '8'.repeat(60)
    const html = `<!doctype html><html><body style="margin: 0"><div style="${frame}">${remark}</div></body></html>`
    const request = { html, printerName: '前台小票', pageSize }
    expect(await printHtmlWindow(request)).toEqual({ success: true })

    const picture = await printer.picture()
    // The picture has ten pixels per millimetre, so 80mm paper should be 800 wide, and 4 pixels
    // allow for 0.4 mm of rounding.
    expect(Math.abs(picture.width - width * 10)).toBeLessThanOrEqual(4)
    expect(Math.abs(picture.height - height * 10)).toBeLessThanOrEqual(4)
    const [x, y] = [width * 5, height * 5]
    const atFrame = [
      [25, y],
      [width * 10 - 25, y],
      [x, 25],
      [x, height * 10 - 25],
    ] as const
    // One point in the middle of each side: on 80mm paper the left one is at x = 25 and the right
    // one at 800 - 25 = 775. If all four are dark, no side was cut off or shifted.
    expect(atFrame.map(([x, y]) => picture.isDark(x, y))).toEqual([true, true, true, true])
    // One millimetre from the edge lies outside the frame and must stay white, which rules out a
    // page that is dark all over.
    expect(picture.isDark(10, y)).toBe(false)
  })

  test('an unknown printer is named, with those that there are', async () => {
    const result = await printHtmlWindow({ html: 'text', printerName: 'Old' })
    expect(result).toEqual({
      success: false,
      error:
        '系统找不到打印机「Old」（可能已删除或改名）。请到 打印管理 重新选择打印机，当前可用：前台小票',
    })
  })

  test('one that is paused would keep the page to itself, and gets none', async () => {
    const request = { html: 'text', printerName: '前台小票' }
    execFileSync('cupsdisable', [request.printerName])
    expect(await printHtmlWindow(request)).toMatchObject({
      success: false,
      error: expect.stringContaining('打印机「前台小票」已暂停'),
    })
    // An empty queue shows that the page was refused before it was handed over, and won't come out
    // once the printer is resumed.
    expect(execFileSync('lpstat', ['-o']).toString()).toBe('')
    execFileSync('cupsenable', [request.printerName])
    expect(await printHtmlWindow(request)).toEqual({ success: true })
  })
})

test('a list of printers that takes too long holds up no page', async () => {
  vi.useFakeTimers()
  // The list never settles, so only the limit of 2000 ms can end the wait.
  vi.spyOn(shell, 'listSystemPrinters').mockReturnValue(new Promise(() => {}))
  // Hands back the permission, so the job succeeds only if the unfinished check let it through.
  vi.spyOn(shell, 'printHtml').mockImplementation(async (_html, job) => job.permission)
  const result = printHtmlWindow({ html: 'text', printerName: 'POS80' })
  await vi.advanceTimersByTimeAsync(2000)
  expect(await result).toEqual({ success: true })
  vi.useRealTimers()
})

// A page gets 8,200 ms once the browser is up. If that happens after 20,000 ms, the end comes at
// 28,200. If it never happens, the 60,000 ms for the start are added instead, which gives 68,200.
test.each([
  ['printer that never answers', 20_000, 28_200],
  ['browser that never starts', undefined, 68_200],
])('a %s is given up, and told to stop', async (_what, upAfter, limit) => {
  vi.useFakeTimers()
  vi.spyOn(shell, 'listSystemPrinters').mockRejectedValue(new Error('no list'))
  let signal: AbortSignal | undefined
  vi.spyOn(shell, 'printHtml').mockImplementation((_html, job) => {
    signal = job.signal
    if (upAfter) setTimeout(job.onBrowserUp!, upAfter)
    return new Promise(() => {})
  })
  const result = printHtmlWindow({ html: 'text', printerName: 'POS80' })
  // One millisecond before the limit the signal must still be quiet, and the next one must set it
  // off; this pins the limit exactly.
  await vi.advanceTimersByTimeAsync(limit - 1)
  expect(signal?.aborted).toBe(false)
  await vi.advanceTimersByTimeAsync(1)
  expect(signal?.aborted).toBe(true)
  expect(await result).toEqual({
    success: false,
    error: '打印超时，请检查打印机连接或驱动是否正常',
  })
  vi.useRealTimers()
})
