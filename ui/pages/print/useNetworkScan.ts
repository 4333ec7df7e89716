/*
 * Holds the options, progress and results of a search for network printers. `loadInterfaces`
 * offers the subnets of this machine and picks one, `scan` searches either that subnet or the
 * whole 192.168 range, and progress events from the host update `progress` meanwhile. Both
 * functions return the reply, so that the caller can tell the user.
 */
import { computed, reactive, ref } from 'vue'
import type { Events } from '@/host/bridge/events'
import { useHostEvent } from '@/ui/core/events'
import { choicesOf } from '@/ui/lib/printing/choices'
import { replyOf, type Success } from './requests'

export type ScanProgress = Events['print:scanProgress']

export const scanModes = choicesOf({ single: '单个子网', full: '全范围 (192.168.*.*)' })

/**
 * For example 50, 128, 256 and 3 give '50% (128/256 子网, 已发现 3 台)'.
 */
export const progressText = ({
  percentage,
  currentSubnet,
  totalSubnets,
  foundPrinters,
}: ScanProgress) =>
  `${percentage}% (${currentSubnet}/${totalSubnets} 子网, 已发现 ${foundPrinters} 台)`

/** The search for printers on the local network; its users tell the outcome in their own words. */
export function useNetworkScan() {
  const options = reactive({ mode: 'single', subnet: '', port: 9100, timeout: 200 })
  const interfaces = ref<Success<'getLocalIPs'>['data']>([])
  const found = ref<Success<'scanNetworkPrinters'>['data']>([])
  const scanning = ref(false)
  const progress = ref<ScanProgress>()
  useHostEvent('print:scanProgress', (step) => (progress.value = step))

  const isFull = computed(() => options.mode === 'full')

  async function loadInterfaces() {
    const reply = await replyOf((engine) => engine.getLocalIPs())
    if (!reply.success) return reply
    interfaces.value = reply.data
    // A subnet already chosen stays if it is still offered; otherwise the first one is taken, or
    // '' when there is none, which makes `lacksSubnet` true for a single scan.
    if (!reply.data.some(({ subnet }) => subnet === options.subnet))
      options.subnet = reply.data[0]?.subnet ?? ''
    return reply
  }

  async function scan() {
    scanning.value = true
    found.value = []
    // A full scan shows zeros until its first event; a single one shows no progress unless an
    // event arrives.
    progress.value = isFull.value
      ? { percentage: 0, currentSubnet: 0, totalSubnets: 0, foundPrinters: 0 }
      : undefined
    const reply = await replyOf((engine) =>
      engine.scanNetworkPrinters({
        subnet: isFull.value ? '192.168' : options.subnet,
        port: options.port,
        timeout: options.timeout,
        scanAllSubnets: isFull.value,
        subnetStart: 0,
        subnetEnd: 255,
      }),
    )
    // A failed scan has no data and leaves an empty list, so no results of an earlier scan remain.
    found.value = reply.data ?? []
    progress.value = undefined
    scanning.value = false
    return reply
  }

  return {
    options,
    isFull,
    lacksSubnet: computed(() => !isFull.value && !options.subnet),
    subnets: computed(() =>
      interfaces.value.map(({ name, subnet }) => ({
        value: subnet,
        label: `${subnet}.* (${name})`,
      })),
    ),
    found,
    scanning,
    progress,
    loadInterfaces,
    scan,
  }
}
