import { afterEach, beforeEach, expect, test } from 'vitest'
import { startFakePrinter } from '@/testing/fakes/printer'
import { readInventory } from './deviceLists'
import { addAnnouncement, scanNetworkPrinters, type BonjourPrinter } from './networkDiscovery'

let printer: Awaited<ReturnType<typeof startFakePrinter>>
beforeEach(async () => void (printer = await startFakePrinter()))
afterEach(() => printer.close())

test('a sweep of several subnets tells its progress and each printer once', async () => {
  const progress: unknown[] = []
  const { port } = printer.config
  const request = { subnet: '127.0.9', startIP: 1, endIP: 3, port, scanAllSubnets: true }
  const range = { subnetStart: 0, subnetEnd: 2 }
  const found = await scanNetworkPrinters({ ...request, ...range }, (each) => progress.push(each))
  expect(found).toEqual([{ ip: '127.0.0.1', port, type: 'network' }])
  expect(progress).toEqual([
    { currentSubnet: 0, totalSubnets: 3, foundPrinters: 1, percentage: 33 },
    { currentSubnet: 1, totalSubnets: 3, foundPrinters: 1, percentage: 67 },
    { currentSubnet: 2, totalSubnets: 3, foundPrinters: 1, percentage: 100 },
  ])
})

test('a sweep finds a printer that answered while the host was busy', async () => {
  const { port } = printer.config
  const sweep = scanNetworkPrinters({ subnet: '127.0.0', endIP: 1, port, timeout: 20 })
  await new Promise<void>(process.nextTick)
  for (const end = Date.now() + 40; Date.now() < end;);
  expect(await sweep).toHaveLength(1)
})

test('a printer that announces itself under several services is listed once', () => {
  const found: BonjourPrinter[] = []
  const announcement = { fqdn: 'EPSON TM-m30 v1.2._ipp._tcp.local', host: 'tm.local', port: 631 }
  addAnnouncement(found, 'ipp', { ...announcement, addresses: ['fe80::1', '192.168.1.50'] })
  addAnnouncement(found, 'printer', announcement)
  addAnnouncement(found, 'pdl-datastream', { ...announcement, port: 0 })
  expect(found.map(({ id, ip, port, displayName }) => [id, ip, port, displayName])).toEqual([
    ['bonjour-0', '192.168.1.50', 631, 'EPSON TM-m30 v1.2 (IPP打印机)'],
    ['bonjour-1', 'tm.local', 9100, 'EPSON TM-m30 v1.2 (PDL打印机)'],
  ])
})

test.each([
  ['USB001', false, 'usb'],
  ['COM3:', false, 'serial'],
  ['LPT1:', true, 'parallel'],
  ['192.168.1.50', false, 'network'],
  ['IP_TM88', false, 'network'],
  ['PORTPROMPT:', false, 'unknown'],
  ['PORTPROMPT:', true, 'network'],
])('the Windows port %s (network printer: %s) is %s', (PortName, Network, connectionType) => {
  const single = JSON.stringify({ Name: '前台', PortName, Network, Default: true })
  expect(readInventory(single)).toEqual([
    expect.objectContaining({ id: 'wmi-0', displayName: '前台 (默认)', connectionType }),
  ])
})
