/*
 * Kills the renderers of a running application and follows the consequences: the process ends with
 * 0, one log lies on disk, the same log reaches a fake diagnostics service, and another
 * application starts in its place. The service has to be started first, because its address is
 * handed to the application through the environment.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import puppeteer from 'puppeteer-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { eventually, startApplication, type RunningApplication } from '../testing/application'
import { answerDialogs } from '../testing/dialogs'
import { startFakeDiagnostics } from '../testing/fakeDiagnostics'

let app: RunningApplication
let service: Awaited<ReturnType<typeof startFakeDiagnostics>>
beforeAll(async () => {
  // Chosen before anything can fail, as this answer is what makes the application start again.
  answerDialogs('重启应用')
  service = await startFakeDiagnostics()
  app = await startApplication({ env: { MENSARO_SERVICE_URL: service.url } })
})
afterAll(async () => {
  await app?.stop()
  await service?.close()
})

async function killPages(): Promise<void> {
  // Process information is offered on the browser's target, not on that of a page.
  const session = await app.browser.target().createCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  for (const { type, id } of processInfo) if (type === 'renderer') process.kill(id, 'SIGKILL')
}

/** The application that the ended one has started in its place. */
const nextBrowser = () =>
  eventually(() => {
    // Read afresh at each try, since the new browser writes its own port and path into this file.
    // An address that refuses the connection gives undefined, and the next try follows.
    const portFile = readFileSync(join(app.dataDir, 'browser', 'DevToolsActivePort'), 'utf8')
    const [port, path] = portFile.split('\n')
    return puppeteer
      .connect({ browserWSEndpoint: `ws://127.0.0.1:${port}${path}` })
      .catch(() => undefined)
  })

test('a dead page leaves a log that is sent, and the application can start again', async () => {
  await killPages()
  expect(await app.exited).toBe(0)
  expect(app.output()).toContain('应用遇到了一个错误')
  expect(app.output()).toContain('错误日志已自动上传。')

  const errors = join(app.dataDir, 'logs', 'errors')
  // Exactly one log may exist; a second name would land in others.
  const [name, ...others] = readdirSync(errors)
  expect(others).toEqual([])
  expect(name).toMatch(/^error_RenderProcessGone_\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z\.log$/)
  const text = readFileSync(join(errors, name), 'utf8')
  expect(JSON.parse(text)).toMatchObject({
    type: 'RenderProcessGone',
    error: '页面进程已终止（killed，退出码 9）',
    stack: '',
    message: '',
    systemInfo: { chrome: expect.stringMatching(/^\d/) },
  })
  expect(service.requests).toMatchObject([{ form: { 0: ['error_file', { file: name, text }] } }])

  const browser = await nextBrowser()
  await eventually(async () => (await browser.pages()).find((page) => page.url().includes('/ui/')))
  // app.stop in afterAll was made for the first process, so the test closes the new one's browser
  // itself and waits for the line on the closed database.
  await browser.close()
  const log = join(app.dataDir, 'app.log')
  await eventually(() => readFileSync(log, 'utf8').includes('数据库连接已关闭'))
})
