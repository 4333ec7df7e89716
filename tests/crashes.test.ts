/*
 * Breaks the running application on purpose and checks what is left behind. Pages are killed or
 * crashed, the store's file is emptied, damaged or missing, and the host is made to throw; the
 * tests then read exit codes, the host's output, the logs on disk and the requests a fake
 * diagnostics service received. The answer to the dialog is set before each page dies, because it
 * decides whether the application restarts, ends or goes on. Where it restarts, the first
 * browser's address is read before the kill, so that its successor can be told apart.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import puppeteer, { type Page } from 'puppeteer-core'
import { expect, onTestFinished, test } from 'vitest'
import {
  eventually,
  startApplication,
  startHost,
  type RunningApplication,
} from '@/testing/browser/application'
import { answerDialogs } from '@/testing/dialogs'
import { startFakeDiagnostics } from '@/testing/fakes/diagnostics'

/**
 * Sorted by name, not by time: an UncaughtException comes before an UnhandledRejection even when
 * the rejection happened first.
 */
function crashLogs({ dataDir }: RunningApplication) {
  const folder = join(dataDir, 'logs', 'errors')
  const names = readdirSync(folder).sort()
  return names.map((name) => ({ name, text: readFileSync(join(folder, name), 'utf8') }))
}

async function killPages(app: RunningApplication): Promise<void> {
  // The process list belongs to the browser as a whole, so the session is opened on the browser's
  // target and not on a page.
  const session = await app.browser.target().createCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  // SIGKILL cannot be caught, so a renderer gets no chance to report anything itself. Its number,
  // 9, returns as the exit code in the log.
  for (const { type, id } of processInfo) if (type === 'renderer') process.kill(id, 'SIGKILL')
}

/** Where the browser of this application, or of one that took its place, can be reached. */
const browserAddress = ({ dataDir }: RunningApplication) => {
  const file = join(dataDir, 'browser', 'DevToolsActivePort')
  // The port stands on the first line and the path on the second, so dropping the line break joins
  // them: "9222\n/devtools/browser/x" becomes "9222/devtools/browser/x".
  return `ws://127.0.0.1:${readFileSync(file, 'utf8').replace('\n', '')}`
}

/** The page of the application that took this one's place, which is closed after the test. */
async function restartedTill(app: RunningApplication, firstAddress: string): Promise<Page> {
  const browser = await eventually(() => {
    const browserWSEndpoint = browserAddress(app)
    // Until the successor has written its own address, the file still names the first browser.
    // Returning nothing here, or after a refused connection, means another try.
    if (browserWSEndpoint === firstAddress) return
    return puppeteer.connect({ browserWSEndpoint }).catch(() => undefined)
  })
  // app.stop belongs to the first process, so the successor is ended through its browser. Vitest
  // runs these hooks in reverse order, which puts this one before the app.stop registered earlier.
  onTestFinished(async () => {
    await browser.close()
    const log = join(app.dataDir, 'app.log')
    await eventually(() => readFileSync(log, 'utf8').includes('数据库连接已关闭'))
  })
  return eventually(async () => (await browser.pages()).find((page) => page.url().includes('/ui/')))
}

test('a dead page leaves a log that is sent, and the application can start again', async () => {
  answerDialogs('重启应用')
  const service = await startFakeDiagnostics()
  onTestFinished(() => void service.close())
  const app = await startApplication({ env: { MENSARO_SERVICE_URL: service.url } })
  onTestFinished(app.stop)

  const firstAddress = browserAddress(app)
  await killPages(app)
  expect(await app.exited).toBe(0)
  expect(app.output()).toContain('应用遇到了一个错误')
  expect(app.output()).toContain('错误日志已自动上传。')

  // One kill must leave exactly one log, hence the check that nothing follows the first.
  const [{ name, text }, ...others] = crashLogs(app)
  expect(others).toEqual([])
  expect(name).toMatch(/^error_RenderProcessGone_\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.log$/)
  expect(JSON.parse(text)).toMatchObject({
    type: 'RenderProcessGone',
    error: '页面进程已终止（killed，退出码 9）',
    stack: '',
    message: '',
    systemInfo: { chrome: expect.stringMatching(/^\d/) },
  })
  // toMatchObject also compares the length of an array, so this proves a single request, carrying
  // the same name and text as the file on disk.
  expect(service.requests).toMatchObject([{ form: { 0: ['error_file', { file: name, text }] } }])

  await restartedTill(app, firstAddress)
})

test('what the till has stored last outlives a restart after the death of another page', async () => {
  answerDialogs('重启应用')
  const app = await startApplication()
  onTestFinished(app.stop)
  const firstAddress = browserAddress(app)
  await app.page.evaluate(() => window.mensaro.customerScreen.open({ displayIndex: 0 }))
  const isGuests = (page: Page) => page.url().includes('/customer-display/')
  const guests = await eventually(async () => (await app.browser.pages()).find(isGuests))
  // Chromium commits localStorage to disk with some delay, so this value may still be in memory
  // when the other page dies.
  await app.page.evaluate(() => localStorage.setItem('last', 'stored'))
  const session = await guests.createCDPSession()
  // A crashed page cannot answer the command. It is therefore not awaited, and its rejection is
  // swallowed, as it would otherwise count as an unhandled error of the test run.
  session.send('Page.crash').catch(() => {})
  expect(await app.exited).toBe(0)

  const till = await restartedTill(app, firstAddress)
  expect(await till.evaluate(() => localStorage.getItem('last'))).toBe('stored')
})

test('a service that does not answer keeps nobody waiting before a dead page', async () => {
  answerDialogs('退出')
  const service = await startFakeDiagnostics()
  onTestFinished(() => void service.close())
  service.answers.body = 'silence'
  const app = await startApplication({ env: { MENSARO_SERVICE_URL: service.url } })
  onTestFinished(app.stop)

  await killPages(app)
  expect(await app.exited).toBe(0)
  // The same kill as in the first test, where the service answers and the log is uploaded. Here
  // the output speaks of a local copy instead, and the exit code is still 0.
  expect(app.output()).toContain('错误日志已保存在本机。')
})

test.each([
  ['an emptied', ''],
  ['a damaged', 'no database'],
])('%s store ends the start, which names the backup to restore', async (_, content) => {
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 }))
  for (const folder of ['database', 'backups']) mkdirSync(join(dataDir, folder))
  writeFileSync(join(dataDir, 'database', 'mensaro.db'), content)
  // Of these two names the output has to give the daily one, somewhere after the sentence on the
  // damaged file; [^] in the pattern below also matches line breaks.
  for (const name of ['店_daily_1.db', '店_恢复前备份_2.db'])
    writeFileSync(join(dataDir, 'backups', name), 'a store')

  const { exited, output } = startHost({ dataDir })
  expect(await exited).toBe(1)
  expect(output()).toMatch(/营业数据文件已损坏[^]+店_daily_1\.db/)
  // The broken file must be left as it was. An emptied one that had grown would mean that a new
  // store was created over it.
  expect(readFileSync(join(dataDir, 'database', 'mensaro.db'), 'utf8')).toBe(content)
})

test('a dead page that was left alone lives again when the application is started once more', async () => {
  answerDialogs('继续运行')
  const app = await startApplication()
  onTestFinished(app.stop)
  await killPages(app)
  // The second start has to come after the host has noticed the death, or it would meet an
  // application that still believes its page alive.
  await eventually(() => app.output().includes('应用遇到了一个错误'))
  // Uses the data directory of the application that is still running: the second process ends with
  // 0, and the page comes back in the first.
  expect(await startHost({ dataDir: app.dataDir }).exited).toBe(0)
  await app.page.waitForSelector('input[placeholder^="请输入用户名"]')
})

test('the last sales stay in their log when the store’s file is gone, also without backups', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-'))
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true, maxRetries: 10 }))
  mkdirSync(join(dataDir, 'database'))
  // Just the write-ahead log exists, with no mensaro.db beside it. Opening a new SQLite database
  // there could discard the log, so its content is compared after the failed start.
  const log = join(dataDir, 'database', 'mensaro.db-wal')
  writeFileSync(log, 'sales')

  const { exited, output } = startHost({ dataDir })
  expect(await exited).toBe(1)
  expect(output()).toContain('也没有找到备份')
  expect(readFileSync(log, 'utf8')).toBe('sales')
})

test('the host survives a failure that nobody awaited, and ends after one that escaped', async () => {
  // Loaded into the host through NODE_OPTIONS, these handlers turn a signal from the test into a
  // failure inside the host's process. The code is percent-encoded because spaces would split the
  // option.
  const failures = `
    process.on('SIGUSR1', () => void Promise.reject('没人等'))
    process.on('SIGUSR2', () => { throw new TypeError('没人接') })`
  const app = await startApplication({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(failures)}` },
  })
  onTestFinished(app.stop)

  process.kill(app.pid, 'SIGUSR1')
  // The first log must be written before the second signal, which ends the process.
  await eventually(() => app.output().includes('错误日志已保存:'))
  expect(await app.page.evaluate(() => window.mensaro.getVersion())).toBeTruthy()
  process.kill(app.pid, 'SIGUSR2')
  expect(await app.exited).toBe(1)

  // The rejection carries a plain string and no Error, which is why its stack and message are
  // empty.
  expect(crashLogs(app).map(({ text }) => JSON.parse(text))).toMatchObject([
    {
      type: 'UncaughtException',
      error: 'TypeError: 没人接',
      stack: expect.stringContaining('SIGUSR2'),
      message: '没人接',
    },
    { type: 'UnhandledRejection', error: '没人等', stack: '', message: '' },
  ])
  expect(app.output()).not.toContain('应用遇到了一个错误')
})
