/*
 * Finds network printers in two ways: by trying to connect to each address of a range, and by
 * listening for Bonjour announcements. The sweep takes its subnet from the request or from the
 * first local interface, and treats a failed connection as no printer. Listening first checks that
 * the module and the system service are there, then gathers announcements for a fixed time. Its
 * failures are logged and leave a shorter or empty list.
 */
import type { EventEmitter } from 'node:events'
import { isIPv4 } from 'node:net'
import { networkInterfaces } from 'node:os'
import { setTimeout as delay } from 'node:timers/promises'
import type { Bonjour } from 'bonjour-service'
import { messageOf } from '@/common/error'
import { networkPort } from '@/common/printerConfig'
import type { Events } from '@/host/bridge/events'
import { createLogger } from '@/host/utils/log'
import { isLoopbackOnly } from '@/host/utils/loopback'
import { isMulticastDnsRunning } from '@/shell/windowsPrinters'
import { probe } from './probe'

const log = createLogger('PrinterDiscovery')

const loopback = { name: 'lo', ip: '127.0.0.1', netmask: '255.0.0.0', subnet: '127.0.0' }

/**
 * When only loopback is allowed, the real interfaces are not even read, and the default subnet of
 * a sweep becomes the local one.
 */
export const getLocalIPs = () => (isLoopbackOnly() ? [loopback] : networkAddresses())

/**
 * The subnet is the first three octets whatever the netmask says: a.b.c.d gives a.b.c.
 */
const networkAddresses = () =>
  Object.entries(networkInterfaces()).flatMap(([name, addresses = []]) =>
    addresses
      .filter(({ family, internal }) => family === 'IPv4' && !internal)
      .map(({ address, netmask }) => ({
        name,
        ip: address,
        netmask,
        subnet: address.split('.').slice(0, 3).join('.'),
      })),
  )

interface SweepHit {
  ip: string
  port: number
  type: 'network'
}

export interface SweepRequest {
  /** The first three octets; without it the subnet of the first local interface. */
  subnet?: string
  /**
   * First value of the last octet; missing or 0 means 1.
   */
  startIP?: number
  endIP?: number
  port?: number
  timeout?: number
  /** Sweeps the third octets from `subnetStart` to `subnetEnd` one after another. */
  scanAllSubnets?: boolean
  /**
   * Unlike `startIP`, a 0 counts as given; missing bounds mean 0 to 255.
   */
  subnetStart?: number
  subnetEnd?: number
}

/** The hosts of one subnet that accept a connection, in the order in which they answered. */
async function scanSingleSubnet(subnet: string, request: SweepRequest): Promise<SweepHit[]> {
  const start = Number(request.startIP) || 1
  const end = Number(request.endIP) || 254
  const port = networkPort(request.port)
  const timeout = Number(request.timeout) || 200
  const hits: SweepHit[] = []
  const attempts: Promise<void>[] = []
  // All hosts are probed at the same time, so a subnet takes about as long as its slowest probe. A
  // start beyond the end probes nothing.
  for (let octet = start; octet <= end; octet++) {
    const ip = `${subnet}.${octet}`
    const hit = () => void hits.push({ ip, port, type: 'network' })
    // The empty handler turns a refusal or a timeout into a plain miss; otherwise a single one
    // would fail the whole `Promise.all`.
    attempts.push(probe(ip, port, timeout).then(hit, () => {}))
  }
  await Promise.all(attempts)
  return hits
}

export async function scanNetworkPrinters(
  request: SweepRequest,
  onProgress: (progress: Events['print:scanProgress']) => void = () => {},
): Promise<SweepHit[]> {
  const subnet = request.subnet || getLocalIPs()[0]?.subnet
  // A machine without a usable interface gets an empty result, not an error.
  if (!subnet) return []
  if (!request.scanAllSubnets) return scanSingleSubnet(subnet, request)

  // Keeps two octets, and the loop supplies the third.
  const base = subnet.split('.').slice(0, 2).join('.')
  const first = Number(request.subnetStart ?? 0)
  const last = Number(request.subnetEnd ?? 255)
  const totalSubnets = last - first + 1
  const hits: SweepHit[] = []
  // Waiting for each subnet keeps the number of open attempts to that of one subnet and the
  // progress in order.
  for (let octet = first; octet <= last; octet++) {
    hits.push(...(await scanSingleSubnet(`${base}.${octet}`, request)))
    // From 0 to 3 there are four subnets, so after octet 1 the percentage is 2 * 100 / 4 = 50.
    onProgress({
      currentSubnet: octet,
      totalSubnets,
      foundPrinters: hits.length,
      percentage: Math.round(((octet - first + 1) * 100) / totalSubnets),
    })
  }
  return hits
}

export type Availability = { available: boolean; reason?: string; installGuide?: string }

/**
 * A failed import is remembered as null, so it is not tried again.
 */
let library: Promise<{ Bonjour: new () => Bonjour } | null> | undefined

const loadBonjour = () =>
  (library ??= import('bonjour-service').catch((error) => {
    log.debug('Bonjour 模块不可用:', messageOf(error))
    return null
  }))

export async function checkBonjourAvailable(): Promise<Availability> {
  if (isLoopbackOnly()) return { available: false, reason: '仅允许连接本机地址' }
  if (!(await loadBonjour())) return { available: false, reason: 'Bonjour 模块未加载' }
  // The word 'late' keeps a check that takes over two seconds apart from one that answers false.
  const running = await Promise.race([isMulticastDnsRunning(), delay(2000, 'late' as const)])
  if (running === 'late') return { available: false, reason: '检测超时' }
  if (running) return { available: true }
  return {
    available: false,
    reason: 'Bonjour 服务未安装或未运行',
    installGuide: 'https://support.apple.com/kb/DL999',
  }
}

const serviceTypes = {
  ipp: 'IPP打印机',
  printer: '网络打印机',
  'pdl-datastream': 'PDL打印机',
}

interface Announcement {
  fqdn: string
  host: string
  port: number
  addresses?: string[]
  txt?: unknown
}

export interface BonjourPrinter {
  id: string
  type: 'network'
  discoveryMethod: 'bonjour'
  serviceType: string
  name: string
  host: string
  ip: string
  port: number
  txt: unknown
  displayName: string
}

/** One host and port counts once, as the service type that was heard first. */
export function addAnnouncement(
  found: BonjourPrinter[],
  serviceType: keyof typeof serviceTypes,
  { fqdn, host, port, addresses, txt }: Announcement,
): void {
  const ownPort = networkPort(port)
  // Compares the port as it is stored, after `networkPort`. A printer that announces several
  // service types is listed once.
  if (found.some((known) => known.host === host && known.port === ownPort)) return
  // The library cuts a name at its first dot.
  const name = fqdn.split('._')[0]
  // The list only grows, so its length gives a new id each time. The `ip` prefers an IPv4 address,
  // then the first address, and falls back to the host name.
  found.push({
    id: `bonjour-${found.length}`,
    type: 'network',
    discoveryMethod: 'bonjour',
    serviceType,
    name,
    host,
    ip: addresses?.find(isIPv4) ?? addresses?.[0] ?? host,
    port: ownPort,
    txt: txt ?? {},
    displayName: `${name} (${serviceTypes[serviceType]})`,
  })
}

/** Listens for the whole time that is given. */
export async function discoverBonjourPrinters(timeout = 5000): Promise<BonjourPrinter[]> {
  const found: BonjourPrinter[] = []
  const loaded = await loadBonjour()
  if (!loaded || !(await checkBonjourAvailable()).available) return found
  try {
    const bonjour = new loaded.Bonjour()
    // The library leaves the errors of its socket to nobody, and they would end the host.
    const { mdns } = (bonjour as unknown as { server: { mdns: EventEmitter } }).server
    mdns.on('error', (error) => log.warn('Bonjour 浏览失败:', messageOf(error)))
    // One search for each service type, all filling the same list, so the type heard first wins.
    for (const type of Object.keys(serviceTypes) as (keyof typeof serviceTypes)[]) {
      bonjour.find({ type }, (service) => addAnnouncement(found, type, service))
    }
    await delay(timeout)
    // Ends the searches, which would otherwise go on listening after the result is returned.
    bonjour.destroy()
  } catch (error) {
    log.warn('Bonjour 浏览失败:', messageOf(error))
  }
  return found
}
