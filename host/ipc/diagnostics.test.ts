import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  rmSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { startPeriodicErrorLogUpload } from '@/host/services/diagnostics/errorLogUpload'
import { appVersion } from '@/shell/build'
import { startFakeDiagnostics, type Upload } from '@/testing/fakes/diagnostics'
import { until } from '@/testing/timers'
import { diagnosticsHandlers as diagnostics } from './diagnostics'

let service: Awaited<ReturnType<typeof startFakeDiagnostics>>
let dataDir: string
let errors: string

beforeEach(async () => {
  service = await startFakeDiagnostics()
  dataDir = mkdtempSync(join(tmpdir(), 'mensaro-diagnostics-'))
  errors = join(dataDir, 'logs', 'errors')
  mkdirSync(errors, { recursive: true })
  vi.stubEnv('MENSARO_DATA_DIR', dataDir)
  vi.stubEnv('MENSARO_SERVICE_URL', `${service.url}/`)
})
afterEach(async () => {
  vi.useRealTimers()
  vi.unstubAllEnvs()
  await service.close()
  rmSync(dataDir, { recursive: true })
})

test('sends the log as far as it was written, with what identifies the till', async () => {
  const log = join(dataDir, 'app.log')
  writeFileSync(log, '第一行\n')
  const upload = diagnostics['log:upload']()
  appendFileSync(log, '第二行\n')
  expect(await upload).toMatchObject({ success: true, message: '日志上传成功' })
  expect(service.requests).toEqual([
    {
      path: '/client/device/log-upload',
      form: [
        ['log_file', { file: 'app.log', text: '第一行\n' }],
        ['machine_id', expect.stringMatching(/^[0-9a-f]{32}$/)],
        ['app_id', 'com.quorvel.mensaro'],
        ['app_version', appVersion],
        ['os_platform', process.platform],
        ['report_time', expect.stringMatching(/^\d{13}$/)],
      ],
    },
  ])
})

test('sends no log above 100 MB, and says when there is none', async () => {
  const log = join(dataDir, 'app.log')
  expect(await diagnostics['log:upload']()).toEqual({ success: false, message: '日志文件不存在' })
  writeFileSync(log, '')
  truncateSync(log, 100 * 1024 * 1024 + 1)
  expect(await diagnostics['log:upload']()).toEqual({
    success: false,
    message: '日志文件超过100MB限制，请压缩后上传',
  })
  expect(service.requests).toEqual([])
})

test('sends files of the crash-log folder only', async () => {
  writeFileSync(join(errors, 'error_a.log'), 'crash')
  mkdirSync(`${errors}-old`)
  writeFileSync(join(`${errors}-old`, 'error_b.log'), 'other')
  const refused = { success: false, error: '仅允许上传错误日志目录内的文件' }
  for (const path of [
    undefined,
    'error_a.log',
    errors,
    join(`${errors}-old`, 'error_b.log'),
    `${errors}/../../database/mensaro.db`,
  ])
    expect(await diagnostics['log:uploadError'](path), path).toEqual(refused)
  expect(service.requests).toEqual([])

  expect(await diagnostics['log:uploadError'](`${errors}/../errors/error_a.log`)).toMatchObject({
    success: true,
    message: '错误日志上传成功',
  })
  const [request] = service.requests as Upload[]
  expect(request.path).toBe('/client/device/error-upload')
  expect(request.form[0]).toEqual(['error_file', { file: 'error_a.log', text: 'crash' }])
})

test('tells the network, and whether there is an update', async () => {
  expect(await diagnostics['network:check']()).toEqual({
    success: true,
    online: true,
    publicIp: '203.0.113.7',
    serverTime: 1_798_239_600_000,
  })
  service.answers.body = '{"code":200,"data":{"has_update":false}}'
  expect(await diagnostics['updater:check']()).toEqual({
    success: true,
    data: { has_update: false },
  })
  const { data } = await diagnostics['updater:getVersion']()
  expect(service.requests).toEqual([
    { path: '/client/network/check', json: null },
    {
      path: '/client/update/check',
      json: {
        app_id: 'com.quorvel.mensaro',
        current_version: appVersion,
        platform: data!.platform,
        machine_id: data!.machineId,
      },
    },
  ])
})

test('every failure has its text', async () => {
  const crashLog = join(errors, 'error_a.log')
  writeFileSync(crashLog, 'crash')
  const expectFailures = async (network?: string, update = network, upload = network) => {
    expect(await diagnostics['network:check']()).toEqual({ success: false, error: network })
    expect(await diagnostics['updater:check']()).toEqual({ success: false, error: update })
    const reply = await diagnostics['log:uploadError'](crashLog)
    expect(reply).toEqual({ success: false, message: upload })
  }
  const { answers } = service
  answers.body = '{"code":500,"message":"维护中"}'
  await expectFailures(undefined, '维护中', '维护中')
  answers.body = '{"code":500}'
  await expectFailures(undefined, '检查更新失败', '错误日志上传失败')
  answers.body = '<html>'
  await expectFailures('诊断服务的答复不是 JSON')
  answers.status = 404
  answers.body = '{"code":200}'
  expect(await diagnostics['updater:check']()).toEqual({
    success: false,
    error: 'HTTP 404: Not Found',
  })
  const ended = await startFakeDiagnostics()
  await ended.close()
  vi.stubEnv('MENSARO_SERVICE_URL', ended.url)
  await expectFailures('无法连接诊断服务（ECONNREFUSED）')
  vi.stubEnv('MENSARO_SERVICE_URL', '')
  await expectFailures('未配置诊断服务地址')
})

test.each([
  ['does not answer', 'silence'],
  ['stops in mid-answer', 'stall'],
])('gives up on a service that %s', async (_, body) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  service.answers.body = body
  const reply = diagnostics['network:check']()
  await pause(50)
  vi.advanceTimersByTime(5000)
  expect(await reply).toEqual({ success: false, error: '请求超时' })
})

test('sends the five newest crash logs every three hours, and cleans old ones on request', async () => {
  for (const name of ['1', '2', '3', '4', '5', '6', '7']) {
    writeFileSync(join(errors, `error_${name}.log`), name)
    await pause(10)
  }
  vi.useFakeTimers({ toFake: ['setTimeout', 'setInterval'] })
  startPeriodicErrorLogUpload()
  startPeriodicErrorLogUpload()
  vi.advanceTimersByTime(3000 + 3 * 60 * 60 * 1000)
  vi.useRealTimers()
  await until(() => service.requests.length >= 6)
  const [check, ...uploads] = service.requests as Upload[]
  expect(check.path).toBe('/client/network/check')
  expect(uploads.map(({ form }) => (form[0][1] as { text: string }).text).join('')).toBe('76543')

  const daysAgo = (days: number) => Date.now() / 1000 - days * 86_400
  utimesSync(join(errors, 'error_1.log'), 0, daysAgo(31))
  utimesSync(join(errors, 'error_2.log'), 0, daysAgo(29))
  const cleaned = ['', null, ' ', -1].map((days) => diagnostics['log:cleanOldErrors'](days))
  expect(cleaned).toEqual([1, 0, 0, 0].map((deletedCount) => ({ success: true, deletedCount })))
  const left = diagnostics['log:getErrorLogs']().logs.map(({ filename }) => filename)
  expect(left).toHaveLength(6)
  expect(left).not.toContain('error_1.log')
})
