/*
 * Checks printer lists, the printed page and the print commands without a real printer. Shell
 * scripts placed first in PATH answer as `lp`, `lpstat` or `powershell.exe` and can leave files in
 * their folder for the test to read back, while a real browser makes the PDF. Tests that run such
 * a script are limited to Linux; Windows behaviour is checked on plain results or with a faked
 * platform.
 */
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { listSystemPrinters, parsePrinters, printHtml, windowsCommand } from './printing'
import { driverPaper, fittingPaper } from './windowsPrinters'

test('reads names, states and the default from the printer list', () => {
  // The second description is blank, so the name is displayed instead. The third contains the word
  // `printer`, which must not begin a new entry: only one at the start of a line does.
  const list = `printer POS80 is idle.  enabled since Sat Dec 26 05:51:54 2026
\tForm mounted:
\tDescription: 前台 收据打印机
printer 标签 disabled since Sat Dec 26 05:51:54 2026 -
\tPaused
\tDescription:${' '}
printer K1 now printing K1-7.  enabled since Sat Dec 26 05:51:54 2026
\tDescription: printer in the kitchen
system default destination: POS80
`
  expect(
    parsePrinters(list).map(({ name, displayName, status, isDefault }) => [
      name,
      displayName,
      status,
      isDefault,
    ]),
  ).toEqual([
    ['POS80', '前台 收据打印机', 0, true],
    ['标签', '标签', 1, false],
    ['K1', 'printer in the kitchen', 0, false],
  ])
  // What comes before the first `printer ` line is skipped, so this text alone yields no entry.
  expect(parsePrinters('no system default destination\n')).toEqual([])
})

/** Stands in for the system's print command: keeps the document and the arguments. */
function fakeLp(script: string, command = 'lp'): string {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-lp-'))
  writeFileSync(join(folder, command), `#!/bin/sh\ncd ${folder}\n${script}\n`)
  chmodSync(join(folder, command), 0o755)
  // The old PATH stays behind the folder, as the scripts need tools such as `cp`. A second fake in
  // the same test goes in front of the first and wins.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  onTestFinished(() => {
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true })
  })
  return folder
}

test.runIf(process.platform === 'linux')(
  'prints one page of the paper size, without scripts and network',
  async () => {
    // The empty loop leaves the last argument, the PDF's path, in `pdf`. The copy is needed
    // because the job deletes its own folder when it ends.
    const folder = fakeLp('echo "$@" > arguments; for pdf; do :; done; cp "$pdf" page.pdf')
    const requests: unknown[] = []
    const server = createServer((request, response) => {
      requests.push(request.url)
      response.end()
    }).listen(0, '127.0.0.1')
    await new Promise((resolve) => server.once('listening', resolve))
    onTestFinished(() => void server.close())
    const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

    // Each part would show if it got through: A4 and the margin in the size, the image and `fetch`
    // as requests, the second script as a second page.
    const html = `<!DOCTYPE html><html><head><style>@page { size: A4; margin: 2cm }</style></head>
      <body><img src="${address}/logo"><script>fetch('${address}/script')</script>
      <script>document.body.innerHTML = '<p style="break-after: page">1</p>2'</script></body></html>`
    await printHtml(html, {
      printerName: '标签 1',
      pageSize: { width: 40_000, height: 30_000 },
      copies: 2,
    })

    // Latin-1 turns each byte into one character, so binary data can be searched as text.
    const pdf = readFileSync(join(folder, 'page.pdf'), 'latin1')
    const box = /\/MediaBox \[0 0 ([\d.]+) ([\d.]+)\]/.exec(pdf)!
    // A point is 1/72 inch: 40 mm is about 113.4 points, and 113.4 / 72 * 25.4 rounds back to 40.
    expect(box.slice(1).map((points) => Math.round((Number(points) / 72) * 25.4))).toEqual([40, 30])
    // The `\b` keeps `/Type /Pages`, the page tree, out of the count.
    expect(pdf.match(/\/Type \/Page\b/g)).toHaveLength(1)
    expect(requests).toEqual([])
    expect(readFileSync(join(folder, 'arguments'), 'utf8')).toMatch(
      /^-d 标签 1 -n 2 -o media=Custom\.40x30mm /,
    )
  },
)

test.runIf(process.platform === 'linux')('tells why the printer refused', async () => {
  fakeLp('echo "lp: The printer or class does not exist." >&2; exit 1')
  const job = { printerName: 'K1', pageSize: { width: 80_000, height: 300_000 } }
  await expect(printHtml('<p>1', job)).rejects.toThrow(
    /^lp: The printer or class does not exist\.$/,
  )
})

test.runIf(process.platform === 'linux')(
  'tells a print service that is down from one without printers',
  async () => {
    fakeLp('echo "lpstat: No destinations added." >&2; exit 1', 'lpstat')
    expect(await listSystemPrinters()).toEqual([])
    fakeLp('echo "lpstat: Scheduler is not running." >&2; exit 1', 'lpstat')
    await expect(listSystemPrinters()).rejects.toThrow(/^系统打印服务未启动或没有响应$/)
  },
)

test.each([
  ['80 × 300 mm', { width: 80_000, height: 300_000 }, 256],
  ['30 × 40 mm', { width: 30_000, height: 40_000 }, undefined],
])('on Windows, %s goes on the paper of the driver that fits, if any', (_what, page, kind) => {
  // Sizes are in thousandths of a millimetre. The 300 mm page takes kind 256, though that is about
  // 3 mm shorter, and not the 3276 mm of kind 257. Kind 258 has the second page's sides swapped,
  // which doesn't count as fitting.
  const papers = [
    { kind: 9, width: 210_000, height: 297_000 },
    { kind: 257, width: 80_000, height: 3_276_000 },
    { kind: 256, width: 80_010, height: 296_926 },
    { kind: 258, width: 40_000, height: 30_000 },
  ]
  expect(fittingPaper(papers, page)).toBe(kind)
})

test.runIf(process.platform === 'linux')(
  'on Windows, the papers of a driver are read once for many pages, and again after a failure',
  async () => {
    // Each start appends one newline, so the length of `starts` is the number of starts.
    const folder = fakeLp('echo >> starts; echo "[]"', 'powershell.exe')
    const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
    onTestFinished(() => platform.mockRestore())
    const job = { printerName: '标签', pageSize: { width: 40_000, height: 30_000 } }
    const starts = () => readFileSync(join(folder, 'starts'), 'utf8').length
    for (let page = 0; page < 6; page++) await driverPaper(job.printerName, job.pageSize)
    expect(starts()).toBe(1)
    // The program that prints there does not run here.
    await expect(printHtml('<p>1', job)).rejects.toThrow()
    // The failed job made `printOn` call `forgetPapers`, so this lookup has to start the script a
    // second time.
    await driverPaper(job.printerName, job.pageSize)
    expect(starts()).toBe(2)
  },
)

test('on Windows, the program that prints is there and gets the whole job', () => {
  const job = { pageSize: { width: 80_000, height: 300_000 }, copies: 2 }
  const { program, args } = windowsCommand('C:\\page.pdf', '前台 80', job, 256)
  expect(existsSync(program)).toBe(true)
  expect(args.join(' ')).toBe(
    '-print-to 前台 80 -silent -print-settings noscale,2x,paperkind=256 C:\\page.pdf',
  )
  // 40 mm is wider than 30 mm, hence `landscape`; without copies or a paper kind the settings hold
  // `1x` and no `paperkind`.
  const label = windowsCommand('page.pdf', '标签', { pageSize: { width: 40_000, height: 30_000 } })
  expect(label.args).toContain('noscale,1x,landscape')
})
