import { messageOf } from '@/common/error'
import { readRecord } from '@/common/json'
import { appVersion } from '@/shell/build'
import { wholeNumberOf, type SyncConfig } from './config'
import type { Engine } from './engine'
import { safeNumericId, textOf, type Fields } from './fields'
import { log } from './log'
import { dataOf, getWithRetry, hmac, HttpError, postWithRetry } from './transport'

/** The result is called after a wait, and fails if server, store or secret are others by then. */
export function watchAccount(config: SyncConfig): () => void {
  const { account } = config
  return () => {
    if (config.account !== account) throw new Error('同步配置已更改，本次同步已取消')
  }
}

export const storeQuery = ({ storeId }: SyncConfig) => `storeId=${encodeURIComponent(storeId)}`

async function proveSecret(config: SyncConfig): Promise<Fields> {
  const { origin, secretKey } = config
  try {
    const url = `${origin}/api/sync/auth/challenge?${storeQuery(config)}`
    const reply = await getWithRetry(url, '获取认证挑战')
    const challenge = textOf(dataOf(reply, '认证失败'))
    if (!challenge) throw new Error(textOf(reply.message) || '认证失败')
    return { challenge, challengeResponse: hmac(secretKey, challenge) }
  } catch (error) {
    if (!(error instanceof HttpError && [404, 405].includes(error.status))) throw error
    log.debug('云端没有认证挑战接口，改用密钥认证')
    return { secretKey }
  }
}

/** Gets the token and the terminal number. */
export async function auth(engine: Engine): Promise<void> {
  const { config, journal } = engine
  if (!config.isComplete) throw new Error('同步配置不完整')
  const checkAccount = watchAccount(config)
  try {
    const proof = await proveSecret(config)
    checkAccount()
    const body = {
      storeId: safeNumericId(config.storeId),
      deviceId: config.deviceId,
      deviceName: config.deviceName || undefined,
      clientVersion: appVersion,
      ...proof,
    }
    const reply = await postWithRetry(engine, '/api/sync/auth', body, '同步认证', '')
    checkAccount()
    const granted = readRecord(dataOf(reply, '认证失败'))
    if (!textOf(granted.syncToken)) throw new Error('认证失败')
    const deviceNo = wholeNumberOf(granted.deviceNo)
    if (deviceNo !== null) config.setDeviceNo(deviceNo)
    config.set('syncToken', textOf(granted.syncToken))
  } catch (error) {
    log.error('认证失败:', messageOf(error))
    journal.writeSyncLog({ direction: 'auth', status: 'failed', message: messageOf(error) })
    throw error
  }
}

/** The token to go on with, whatever becomes of it for others meanwhile. */
export async function ensureSignedIn(engine: Engine): Promise<string> {
  const { config, journal } = engine
  if (!config.syncToken) {
    journal.sendProgress('auth', '正在认证...')
    await auth(engine)
  }
  return config.syncToken
}
