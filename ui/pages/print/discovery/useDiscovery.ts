/*
 * Searches for printers, lists what was found by source and tests single devices. Log lines arrive
 * as host events during a search or a test and gather in one list, while the reply to the call
 * sets the results, the selection and the suggested settings. A new search clears what the last
 * one left, and a test keeps the search's part of the log.
 */
import { ref, shallowRef } from 'vue'
import { hexId, type Suggestion } from '@/common/printerConfig'
import type { LogLine } from '@/host/bridge/events'
import type { DiscoveredDevice } from '@/host/services/printing/printerCheck'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { useHostEvent } from '@/ui/core/events'
import { logLine } from '@/ui/pages/print/logLines'
import { log, replyOf, type Success } from '@/ui/pages/print/requests'

type Search = Success<'discoverAllDevicesEnhanced'>

interface Listed {
  device: DiscoveredDevice & { id: string }
  title: string
  details: string[]
}

/** The devices of a search by their source, as the dialog lists them. */
export function sectionsOf(found?: Search['data']) {
  // Turns the devices of one source into list entries. A source missing from the results gives an
  // empty list, so the sections stay the same before and after a search. Without a title function
  // the device's displayName is used.
  const list = <Devices extends object[]>(
    devices: Devices | undefined,
    details: (device: Devices[number]) => string[],
    title?: (device: Devices[number]) => string,
  ) =>
    (devices ?? []).map((each): Listed => {
      const device = each as Listed['device']
      return { device, title: title?.(each) ?? device.displayName, details: details(each) }
    })
  return [
    {
      title: '系统打印机',
      short: '系统',
      items: list(found?.system, ({ description, name, status }) => [
        description || name,
        `状态: ${status}`,
      ]),
    },
    {
      title: 'WMI打印机',
      short: 'WMI',
      optional: true,
      items: list(found?.wmi, (each) => [
        `端口: ${each.portName} | ${each.connectionType}`,
        `驱动: ${each.driverName}`,
      ]),
    },
    {
      title: 'Bonjour打印机',
      short: 'Bonjour',
      optional: true,
      items: list(
        found?.bonjour,
        ({ ip, port, serviceType }) => [`${ip}:${port} (${serviceType})`],
        ({ name }) => name,
      ),
    },
    {
      title: 'USB打印机',
      short: 'USB',
      items: list(found?.usb, (each) => [
        `VID: ${hexId(each.vendorId)} / PID: ${hexId(each.productId)}`,
      ]),
    },
    {
      title: '串口设备',
      short: '串口',
      items: list(found?.serial, ({ path, manufacturer }) => [
        manufacturer === '未知' ? path : `${path} ${manufacturer}`,
      ]),
    },
    {
      title: '网络打印机',
      short: '网络',
      items: list(found?.network, ({ ip, port }) => [`${ip}:${port}`]),
    },
  ]
}

/**
 * The total comes from the summary, and sources without devices are left out of the text: two
 * system printers and one USB printer read as 系统:2 USB:1.
 */
function tellFound({ data, summary: { total } }: Search) {
  if (total === 0) return refuse('未发现任何设备，请检查设备是否正确连接')
  const parts = sectionsOf(data).flatMap(({ short, items }) =>
    items.length ? `${short}:${items.length}` : [],
  )
  succeed(`发现 ${total} 个设备 (${parts.join(' ')})`)
}

export function useDiscovery() {
  // Shallow, so the view follows when the whole result is replaced, not when something inside it
  // changes.
  const search = shallowRef<Search>()
  const scanning = ref(false)
  const lines = ref<LogLine[]>([])
  const selectedId = ref<string>()
  const testedId = ref<string>()
  const suggestion = ref<Suggestion | null>(null)

  useHostEvent('print:discoveryLog', (line) => lines.value.push(line))
  useHostEvent('print:testLog', (line) => lines.value.push(line))

  // A suggestion belongs to the device that was tested, so it goes when the selection changes.
  // Called without an id, this clears the selection too.
  function selectDiscoveredDevice(id?: string) {
    selectedId.value = id
    suggestion.value = null
  }

  function clearDiscoveryLog() {
    lines.value = []
    selectDiscoveredDevice()
  }

  // For calls that threw: the reason goes to the log as well as to the user.
  function brokeOff(what: string, reason: string) {
    lines.value.push(logLine('ERROR', `${what}异常: ${reason}`))
    fail(`${what}失败: `, reason)
  }

  // Old results, log and selection go before the call, because the new log lines arrive while it
  // is still running.
  async function startDeviceDiscovery() {
    scanning.value = true
    search.value = undefined
    clearDiscoveryLog()
    const reply = await replyOf((engine) =>
      engine.discoverAllDevicesEnhanced({
        useBonjour: true,
        useWMI: true,
        useUSB: true,
        useSerial: true,
        useNetworkScan: false,
        bonjourTimeout: 5000,
      }),
    )
    // Reached after a failure too, since replyOf hands back errors as replies.
    scanning.value = false
    log.debug('设备扫描结果:', reply)
    if (reply.success) tellFound((search.value = reply))
    else if (reply.thrown) brokeOff('设备扫描', reply.error)
    else fail('', reply.error || '设备扫描失败')
  }

  // Tests one device and selects it only if the test succeeds; until then the earlier selection
  // stays.
  async function testDiscoveredDevice(device: Listed['device']) {
    testedId.value = device.id
    suggestion.value = null
    const endOfScan = lines.value.findIndex(({ message }) =>
      message.includes('========== 扫描完成'),
    )
    // Cuts off the lines of an earlier test but keeps the scan's: with the closing line at place
    // 7, everything from place 8 on goes. Without such a line findIndex gives -1 and the log stays
    // whole.
    if (endOfScan >= 0) lines.value.splice(endOfScan + 1)

    const reply = await replyOf((engine) => engine.testDeviceConnection(device))
    testedId.value = undefined
    if (reply.thrown) return brokeOff('设备测试', reply.error)
    // A reply with an error has no test result and so no suggestion to read.
    if ('error' in reply) return refuse('设备测试失败')
    // Set before success is checked, so a test that failed can still offer settings.
    suggestion.value = reply.suggestedConfig
    if (!reply.success) return refuse(reply.message || '设备测试失败')
    selectedId.value = device.id
    succeed('设备测试成功！')
  }

  return {
    search,
    scanning,
    lines,
    selectedId,
    testedId,
    suggestion,
    selectDiscoveredDevice,
    clearDiscoveryLog,
    startDeviceDiscovery,
    testDiscoveredDevice,
  }
}
