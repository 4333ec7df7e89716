/*
 * Checks that printing and printer discovery keep to this machine while `MENSARO_LOOPBACK_ONLY` is
 * in force. Both ways to a socket, TCP and UDP, lead to one mock that counts and throws. The last
 * test lifts the mocks and prints through a fake cloud on a real connection.
 */
import dgram from 'node:dgram'
import { Socket } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { print } from '@/host/services/printing/cloudPrintService'
import { deliver } from '@/host/services/printing/escpos/deliver'
import {
  discoverBonjourPrinters,
  getLocalIPs,
  scanNetworkPrinters,
} from '@/host/services/printing/networkDiscovery'
import { probe } from '@/host/services/printing/probe'
import { cloudAccounts, startFakeCloud } from '@/testing/fakes/cloudPrinters'

const fail = () => {
  throw new Error('a socket was used')
}
/**
 * Counted as well as thrown, because a caller that catches the error would otherwise hide the
 * attempt.
 */
const sockets = vi.fn(fail)

beforeEach(() => {
  sockets.mockClear()
  vi.spyOn(Socket.prototype, 'connect').mockImplementation(sockets)
  vi.spyOn(dgram, 'createSocket').mockImplementation(sockets)
})
afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
})

const refusal = expect.stringContaining('MENSARO_LOOPBACK_ONLY')

// The last address begins with `127.` but is a name, so a check of the prefix alone would let it
// through to a lookup.
test.each(['192.168.1.50', 'printer.local', '127.0.0.1.example.com'])(
  'under the tests %s is neither probed nor printed to',
  async (ip) => {
    await expect(probe(ip, 9100, 200)).rejects.toMatchObject({ message: refusal })
    const printing = deliver({ type: 'network', ip }, Buffer.from('x'))
    await expect(printing).rejects.toMatchObject({ message: refusal })
    expect(sockets).not.toHaveBeenCalled()
  },
)

test('searches and cloud prints stay on this machine', async () => {
  expect(getLocalIPs().map(({ ip }) => ip)).toEqual(['127.0.0.1'])
  expect(await scanNetworkPrinters({ subnet: '192.168.1' })).toEqual([])
  expect(await discoverBonjourPrinters(1)).toEqual([])
  for (const account of Object.values(cloudAccounts)) {
    expect(await print('text', account)).toEqual({ success: false, error: refusal })
  }
  expect(sockets).not.toHaveBeenCalled()
})

test('MENSARO_CLOUD_PRINT_URL leads all three services to another origin', async () => {
  // The fake cloud needs working sockets, which `beforeEach` has just taken away.
  vi.restoreAllMocks()
  const cloud = await startFakeCloud()
  vi.stubEnv('MENSARO_CLOUD_PRINT_URL', cloud.url)
  for (const account of Object.values(cloudAccounts)) {
    expect(await print('text', account)).toMatchObject({ success: true })
  }
  await cloud.close()
})
