/*
 * Finds the printers that the test bench can use and keeps the choice among them. The searches
 * fill one list per kind of connection and write their progress to a shared log, and the chosen
 * devices are worked out from the lists and the choices together. The search for system, USB and
 * serial devices and the look-up of network interfaces start at once, while a network scan waits
 * to be asked for.
 */
import { computed, reactive, ref } from 'vue'
import { networkPort } from '@/common/printerConfig'
import type { LogLine } from '@/host/bridge/events'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'
import { useHostEvent } from '@/ui/core/events'
import { logLine, type Level } from '@/ui/pages/print/logLines'
import { replyOf, type Outcome, type Success } from '@/ui/pages/print/requests'
import { progressText, useNetworkScan } from '@/ui/pages/print/useNetworkScan'

const KEPT_LINES = 50

/**
 * Thrown marks a call that broke off with an error, as against one that answered with a failure.
 */
export const failedOrBroke = (reply: Outcome) => (reply.thrown ? '异常' : '失败')

/** The devices that the test bench has found, which of them are chosen, and its log. */
export function useBenchDevices() {
  const lines = ref<LogLine[]>([])
  // The newest line comes first, so the cut drops the oldest: with 50 lines kept, the 51st pushes
  // out the first one written.
  function note(level: Level, message: string) {
    lines.value = [logLine(level, message), ...lines.value].slice(0, KEPT_LINES)
  }

  const system = ref<Success<'getPrinters'>['data']>([])
  const usb = ref<Success<'getUSBPrinters'>['data']>([])
  const serial = ref<Success<'discoverAllDevices'>['data']['serial']>([])
  const network = useNetworkScan()
  /** A name, places in the lists, and what is typed. */
  const chosen = reactive({
    system: '',
    usb: 0,
    serial: 0,
    network: 0,
    baudRate: 9600,
    address: '',
  })

  // A failure here is also shown as a message, while the USB and serial searches leave only a
  // warning in the log.
  async function findSystemPrinters() {
    note('INFO', '正在获取系统打印机列表...')
    const reply = await replyOf((engine) => engine.getPrinters())
    if (!reply.success) {
      const failure = `获取系统打印机${failedOrBroke(reply)}: `
      note('ERROR', failure + reply.error)
      return fail(failure, reply.error)
    }
    system.value = reply.data
    note('SUCCESS', `发现 ${reply.data.length} 个系统打印机`)
    const usual = reply.data.find(({ isDefault }) => isDefault)
    // Without a default printer the earlier choice stays. It is held by name, so it still fits if
    // the new list has that printer in another place.
    if (!usual) return
    chosen.system = usual.name
    note('INFO', `自动选择默认打印机: ${usual.name}`)
  }

  async function findUsbPrinters() {
    note('INFO', '正在扫描 USB 热敏打印机...')
    const reply = await replyOf((engine) => engine.getUSBPrinters())
    if (!reply.success)
      return note('WARNING', `获取USB打印机${failedOrBroke(reply)}: ${reply.error}`)
    usb.value = reply.data
    // The choice is a place in the list, which may mean another device once the list is new, so it
    // goes back to the first. In an empty list place 0 gives undefined, which counts as nothing
    // chosen.
    chosen.usb = 0
    note('SUCCESS', `发现 ${reply.data.length} 个 USB 热敏打印机`)
    if (reply.data.length) note('INFO', '自动选择第一个 USB 设备')
  }

  async function findSerialDevices() {
    note('INFO', '正在扫描串口设备...')
    const reply = await replyOf((engine) => engine.discoverAllDevices())
    if (!reply.success)
      return note('WARNING', `获取串口设备${failedOrBroke(reply)}: ${reply.error}`)
    const ports = (serial.value = reply.data.serial)
    chosen.serial = 0
    note('SUCCESS', `发现 ${ports.length} 个串口设备`)
    if (ports.length) note('INFO', `自动选择第一个串口设备: ${ports[0].path}`)
  }

  // The searches run one after another, which keeps their log lines together. A failed one returns
  // normally, so the next still runs.
  const [refresh, refreshing] = useBusy(async () => {
    await findSystemPrinters()
    await findUsbPrinters()
    await findSerialDevices()
  })

  async function findInterfaces() {
    const reply = await network.loadInterfaces()
    if (reply.success) note('INFO', `获取到 ${reply.data.length} 个本机网卡`)
    else note('ERROR', `获取本机IP失败: ${reply.error}`)
  }

  // Read anew at each use, so the scan, the connection test and the chosen target follow the port
  // option as it stands.
  const port = () => networkPort(network.options.port)

  async function scanNetwork() {
    if (network.lacksSubnet.value) return refuse('请先选择子网')
    const range = network.isFull.value
      ? '全范围网络打印机: 192.168.*'
      : `网络打印机: ${network.options.subnet}`
    // The ending completes both forms of the range: a full scan is logged as 192.168.*.* and then
    // the port.
    note('INFO', `开始扫描${range}.*:${port()}`)
    // Reset before the scan, because an old place would not fit the new results.
    chosen.network = 0
    const reply = await network.scan()
    if (!reply.success) {
      note('ERROR', `扫描网络打印机${failedOrBroke(reply)}: ${reply.error}`)
      return fail(`扫描${failedOrBroke(reply)}: `, reply.error)
    }
    note('SUCCESS', `发现 ${reply.data.length} 个网络打印机`)
    for (const { ip, port } of reply.data) note('INFO', `  - ${ip}:${port}`)
    // A scan that finds nothing is still a success, so the advice comes as a warning after the
    // count of 0.
    if (!reply.data.length) note('WARNING', '未发现网络打印机，请检查打印机是否开启并连接到网络')
  }

  // Tests the typed address only, not a printer picked from the scan.
  const [testConnection, connecting] = useBusy(async () => {
    if (!chosen.address) return refuse('请输入IP地址')
    note('INFO', `测试网络连接: ${chosen.address}:${port()}`)
    const reply = await replyOf((engine) =>
      engine.testNetworkConnection({ ip: chosen.address, port: port() }),
    )
    if (reply.thrown) {
      note('ERROR', `测试连接异常: ${reply.error}`)
      return fail('测试异常: ', reply.error)
    }
    // A failed test may carry a message of its own, which goes before the error. The same text
    // then serves for the log and for the user.
    const outcome = reply.success ? reply.message : (reply.message ?? reply.error)
    note(reply.success ? 'SUCCESS' : 'ERROR', outcome)
    return reply.success ? succeed(outcome) : fail('', outcome)
  })

  /** Only what is in the lists as they are now counts as chosen. */
  const targets = computed(() => ({
    system: system.value.find(({ name }) => name === chosen.system),
    usb: usb.value.at(chosen.usb),
    serial: serial.value.at(chosen.serial),
    network: chosen.address
      ? { ip: chosen.address, port: port() }
      : network.found.value.at(chosen.network),
  }))

  // Progress arrives as events while the scan is still waiting for its reply.
  useHostEvent('print:scanProgress', (progress) =>
    note('INFO', `扫描进度: ${progressText(progress)}`),
  )
  // Neither call is awaited, so the lists are still empty when the caller gets the bench and fill
  // up later.
  void refresh()
  void findInterfaces()

  // Wrapping the result unwraps the refs in it, so users read bench.targets.usb without a .value.
  return reactive({
    lines,
    note,
    clearLog: () => (lines.value = []),
    system,
    usb,
    serial,
    network,
    chosen,
    targets,
    refresh,
    refreshing,
    scanNetwork,
    testConnection,
    connecting,
  })
}

export type BenchDevices = ReturnType<typeof useBenchDevices>
