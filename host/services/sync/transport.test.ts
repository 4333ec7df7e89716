import { expect, test } from 'vitest'
import type { Trouble } from '@/testing/fakes/headOffice'
import { pauses, tillAndOffice } from '@/testing/till'
import { auth } from './signIn'

test('signing in proves the secret without sending it, and keeps a long store id whole', async () => {
  const storeId = '1900000000000000001'
  const { office, sync, row } = await tillAndOffice({ storeId })
  sync.saveConfig({ serverUrl: `${office.account.serverUrl}//` })
  await auth(sync)

  const [request] = office.received('auth')
  expect(JSON.parse(request.text)).toEqual({
    storeId,
    deviceId: sync.config.deviceId,
    clientVersion: expect.any(String),
    challenge: expect.any(String),
    challengeResponse: expect.any(String),
  })
  expect(request.headers.authorization).toBeUndefined()
  expect(office.tokens).toContain(sync.config.syncToken)
  expect(row("SELECT value FROM sync_config WHERE key = 'deviceNo'")).toEqual({ value: '1' })
})

test.each([404, 405])('a cloud without challenges (%i) gets the secret itself', async (status) => {
  const { office, sync } = await tillAndOffice()
  office.plan('challenge', { status })
  await auth(sync)
  expect(office.received('auth')[0].fields).toMatchObject({
    storeId: 42,
    secretKey: 'store-secret',
  })
})

test.each<[Trouble, string, number[]]>([
  [{ status: 500 }, 'HTTP 500', [1000, 2000]],
  [{ drop: true }, 'ECONNRESET', [1000, 2000]],
  [{ status: 403 }, 'HTTP 403', []],
  [{ body: { code: 404, message: '门店不存在' } }, '门店不存在', []],
  [{ body: { code: 200 } }, '认证失败', []],
  [{ body: '<html>' }, '认证失败', []],
])('after a challenge that meets %o nothing more is sent', async (trouble, reason, waits) => {
  const { office, sync } = await tillAndOffice()
  office.rules.trouble = () => trouble
  await expect(auth(sync)).rejects.toThrow(reason)
  expect(pauses).toEqual(waits)
  expect(office.received('auth')).toEqual([])
  expect(sync.journal.readSyncLog()).toMatchObject([{ direction: 'auth', status: 'failed' }])
})

test('a request is repeated byte for byte, and the user hears of it', async () => {
  const { office, sync, events } = await tillAndOffice()
  office.plan('push', { status: 503 }, { drop: true })
  expect(await sync.push()).toMatchObject({ success: true, successCount: 1 })

  const [first, ...repeats] = office.received('push')
  expect(repeats).toEqual([first, first])
  expect(events('sync:progress').filter(({ stage }) => stage === 'retry')).toEqual([
    { stage: 'retry', current: 1, total: 3, message: '数据推送网络异常，2s 后重试（1/3）' },
    { stage: 'retry', current: 2, total: 3, message: '数据推送网络异常，4s 后重试（2/3）' },
  ])
})

test.each<[Trouble, boolean]>([
  [{ status: 400 }, true],
  [{ status: 401 }, false],
  [{ status: 307, headers: { Location: '/api/sync/push' } }, true],
  [{ body: { code: 500, message: '维护中' } }, true],
])('a push that meets %o is neither repeated nor queued; token kept: %s', async (trouble, kept) => {
  const { office, sync, row } = await tillAndOffice()
  office.plan('push', trouble)
  expect(await sync.push()).toEqual({ success: false, message: expect.any(String) })
  expect(office.received('push')).toHaveLength(1)
  expect(Boolean(row("SELECT value FROM sync_config WHERE key = 'syncToken'").value)).toBe(kept)
  expect(await sync.push()).toMatchObject({ success: true, successCount: 1 })
})
