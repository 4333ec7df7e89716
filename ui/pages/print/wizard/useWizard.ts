/*
 * Drives the wizard that detects, tests and saves a printer of one brand. Choosing a detected
 * device, or filling in the fields by hand, changes one shared form; watchers on it load the lists
 * it needs and adjust the print mode. A test sends that form to the printing engine, and a passed
 * test sets `testPassed`, without which `save` refuses. Detection, tests and saving write their
 * steps to a common log and also tell their outcome in a message.
 */
import { ElMessage } from 'element-plus'
import { reactive, ref, watch } from 'vue'
import { hexDigits, hexId } from '@/common/printerConfig'
import { localNow } from '@/common/time'
import type { LogLine } from '@/host/bridge/events'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'
import { dbRun } from '@/ui/core/database'
import { brandBefore, type Brand, type WizardTest } from '@/ui/lib/printing/brands'
import { simpleTestPage } from '@/ui/lib/printing/testPages'
import {
  buildWizardPrinterConfig,
  needsSystemPrinter,
  newWizardForm,
  paperOfForm,
  saveWizardPrinter,
  wizardProblem,
  type WizardForm,
} from '@/ui/lib/printing/wizardForm'
import { drawBarcode, drawQRCode } from '@/ui/pages/print/codes'
import { logLine, type Level } from '@/ui/pages/print/logLines'
import { replyOf, type Outcome, type Success } from '@/ui/pages/print/requests'

interface DetectedDevice {
  displayName: string
  kind: string
  details: string
  /** What choosing it puts into the form. */
  fields: Partial<WizardForm>
}

/**
 * Prints through the system's printer on the paper chosen in the form; `codes` are drawn images
 * that the test page takes in.
 */
function printPage(form: WizardForm, codes?: string[]): Promise<Outcome> {
  const { systemPrinterName: printerName } = form
  const pageSize = paperOfForm(form)
  const html = simpleTestPage(printerName, pageSize, codes)
  return window.mensaro.print.receipt({ html, printerName, pageSize })
}

function printBasicTest(form: WizardForm): Promise<Outcome> {
  if (needsSystemPrinter(form)) return printPage(form)
  return window.mensaro.print.testEscpos({ printerConfig: buildWizardPrinterConfig(form) })
}

async function printCodes(form: WizardForm): Promise<Outcome> {
  // A page cannot carry ESC/POS commands, so the codes are drawn here first; an ESC/POS printer is
  // told to print its own below.
  if (needsSystemPrinter(form)) {
    const text = '1234567890'
    return printPage(form, [
      await drawBarcode(text, { format: 'CODE128', height: 80 }),
      await drawQRCode(text, { width: 150 }),
    ])
  }
  const printerConfig = buildWizardPrinterConfig(form)
  return window.mensaro.print.testEscposDetailed({ printerConfig, withCodes: true })
}

/**
 * What differs between the tests; `test` runs them all alike. The first line of `passed` is logged
 * as a success, the others as information.
 */
export const wizardTests = {
  basic: {
    title: '基础测试',
    button: '开始测试',
    start: '开始基础打印测试...',
    send: printBasicTest,
    passed: ['✓ 基础打印测试成功！'],
    success: '打印测试成功！请检查打印机输出',
    failure: '打印测试失败: ',
  },
  advanced: {
    title: '高级测试',
    button: '高级测试',
    start: '开始高级打印测试（二维码、条码）...',
    send: printCodes,
    passed: ['✓ 高级打印测试成功！'],
    success: '高级测试成功！请检查二维码和条码是否正常',
    failure: '高级测试失败: ',
  },
  drawer: {
    title: '蜂鸣测试',
    button: '蜂鸣测试',
    start: '发送钱箱脉冲指令（ESC p 0 50 200）...',
    // Raw commands need an ESC/POS connection even when the form prints pages, so there is no page
    // variant, and validation is told that this is the drawer test. The bytes are ESC p, the pin 0
    // and the on and off times, which ESC/POS counts in steps of 2 ms: 100 and 400 ms.
    send: (form: WizardForm): Promise<Outcome> =>
      window.mensaro.print.sendRawCommands({
        printerConfig: buildWizardPrinterConfig(form),
        commands: [0x1b, 0x70, 0, 50, 200],
      }),
    passed: ['✓ 钱箱脉冲发送成功！', '接钱箱的打印机应听到钱箱弹开声'],
    success: '钱箱脉冲发送成功！',
    failure: '钱箱脉冲发送失败: ',
  },
}

export function useWizard(brand: Brand, onSaved: () => void) {
  const step = ref('detect')
  const form = reactive(newWizardForm(brand))
  const lines = ref<LogLine[]>([])
  const devices = ref<DetectedDevice[]>([])
  const selected = ref<DetectedDevice>()
  // Becomes true after the first detection, whatever its outcome, and stays so through
  // `resetWizard`.
  const detectionDone = ref(false)
  const testPassed = ref(false)
  const serialPorts = ref<string[]>([])
  const systemPrinters = ref<Success<'getPrinters'>['data']>([])

  const appendWizardLog = (level: Level, message: string) =>
    void lines.value.push(logLine(level, message))

  async function loadSerialPorts() {
    const reply = await replyOf((engine) => engine.discoverAllDevices())
    // A failed call empties the list, whereas `loadSystemPrinters` keeps the names it had.
    serialPorts.value = reply.success ? reply.data.serial.map(({ path }) => path) : []
  }

  async function loadSystemPrinters() {
    const reply = await replyOf((engine) => engine.getPrinters())
    if (reply.success) systemPrinters.value = reply.data
  }

  watch(
    () => form.connectionType,
    (type) => {
      if (type === 'serial') void loadSerialPorts()
      // A system printer is reached through pages, not ESC/POS commands.
      if (type === 'system') form.printMode = 'html'
    },
  )
  // The mode from before the type became a label, so that choosing a label by mistake does not
  // lose it.
  let modeBefore = form.printMode
  watch(
    () => form.printerType,
    (purpose, before) => {
      // Labels are printed as pages, which need no more than the system's printer.
      if (purpose === 'label') {
        modeBefore = form.printMode
        // Back from 'label' the old mode returns, except on a system connection, which has to stay
        // with pages.
        form.printMode = 'html'
      } else if (before === 'label' && form.connectionType !== 'system') form.printMode = modeBefore
    },
  )
  // The watched value is false or the connection type, so the list is also loaded again when the
  // connection changes while a system printer is still needed.
  watch(
    () => needsSystemPrinter(form) && form.connectionType,
    (needed) => needed && loadSystemPrinters(),
  )

  const ownUsbDevices = (attached: Success<'getUSBPrinters'>['data']) =>
    attached.flatMap(({ vendorId, productId }): DetectedDevice[] => {
      // Vendor and product must both match, as different brands can share a vendor id.
      const model = brand.brandUsbIds.find(
        (each) => each.vendorId === vendorId && each.productId === productId,
      )
      // An empty list makes `flatMap` leave out a device of another brand.
      if (!model) return []
      const { idDigits } = brand
      // The form holds the ids as hexadecimal digits without a prefix, at the length the brand
      // uses.
      const ids = {
        vendorId: hexDigits(vendorId, idDigits),
        productId: hexDigits(productId, idDigits),
      }
      return [
        {
          displayName: `${model.name} (USB)`,
          kind: 'USB',
          details: `VID: ${hexId(vendorId, idDigits)}  PID: ${hexId(productId, idDigits)}`,
          fields: { name: model.name, connectionType: 'usb', ...ids },
        },
      ]
    })

  // The brand is recognized by the system name, which is also what goes into the form;
  // `displayName` is just for show.
  const ownSystemPrinters = () =>
    systemPrinters.value
      .filter(({ name }) => brand.systemNames.test(name))
      .map(({ name, displayName }): DetectedDevice => ({
        displayName: `${displayName} (系统)`,
        kind: '系统',
        details: `系统名称: ${name}`,
        fields: { name, connectionType: 'system', systemPrinterName: name },
      }))

  async function detectBrandDevices() {
    devices.value = []
    selected.value = undefined
    lines.value = []
    appendWizardLog('INFO', `开始检测 ${brandBefore(brand, '设备')}...`)
    appendWizardLog('INFO', '扫描 USB 设备...')
    const reply = await replyOf((engine) => engine.getUSBPrinters())
    // Only a call that threw ends the detection. After a refused one the USB list counts as empty
    // and the system printers are still searched.
    if (reply.thrown) {
      appendWizardLog('ERROR', `检测失败: ${reply.error}`)
      return fail('设备检测失败: ', reply.error)
    }
    const usb = ownUsbDevices(reply.data ?? [])
    if (usb.length) appendWizardLog('SUCCESS', `找到 ${usb.length} 个 ${brand.name} USB 设备`)
    else if (reply.success) appendWizardLog('WARNING', `未找到 ${brand.name} USB 设备`)

    appendWizardLog('INFO', '扫描网络打印机...')
    appendWizardLog('INFO', '扫描串口设备...')
    // The ports fill the choices for a manual setup; they add no device to the result.
    await loadSerialPorts()
    appendWizardLog('INFO', '扫描系统打印机...')
    // Has to finish first, because `ownSystemPrinters` reads the list it loads.
    await loadSystemPrinters()
    const system = ownSystemPrinters()
    if (system.length)
      appendWizardLog('SUCCESS', `找到 ${system.length} 个 ${brand.name} 系统打印机`)

    // USB devices come before system printers; one of each gives a count of 2.
    const count = (devices.value = [...usb, ...system]).length
    if (count === 0) {
      appendWizardLog('WARNING', `未检测到任何 ${brand.name} 设备，请检查连接或尝试手动配置`)
      return refuse(`未检测到 ${brand.name} 设备`)
    }
    appendWizardLog('SUCCESS', `检测完成，共找到 ${count} 个设备`)
    return succeed(`找到 ${count} 个 ${brand.name} 设备`)
  }

  // `finally` sets the flag after a failed detection too, so the page can tell 'nothing found'
  // from 'not searched yet'.
  const [detect, detecting] = useBusy(() =>
    detectBrandDevices().finally(() => (detectionDone.value = true)),
  )

  function selectBrandDevice(device: DetectedDevice) {
    selected.value = device
    // Only the fields named by the device change; the others keep their values. The watchers then
    // react as they would to input by hand.
    Object.assign(form, device.fields)
    appendWizardLog('INFO', `已选择设备: ${device.displayName}`)
  }

  function startManualConfig() {
    selected.value = undefined
    step.value = 'config'
    ElMessage.info('请手动填写连接参数')
  }

  function validateWizardForm(forDrawer?: boolean) {
    const problem = wizardProblem(form, forDrawer)
    // True when there is no problem; otherwise the problem is told and the callers stop.
    return !problem || refuse(problem)
  }

  const [test, testing] = useBusy(async (kind: WizardTest) => {
    if (!validateWizardForm(kind === 'drawer')) return
    const { start, send, passed, success, failure } = wizardTests[kind]
    // Cleared before sending, so a failed basic test withdraws an earlier pass. A failure of the
    // other two leaves it standing.
    if (kind === 'basic') testPassed.value = false
    appendWizardLog('INFO', start)
    const reply = await replyOf(() => send(form))
    if (!reply.success) {
      // A call that threw gets a general prefix, a refusal the one of its test, such as '打印测试失败:
      // 缺纸'.
      appendWizardLog('ERROR', `✗ ${reply.thrown ? '测试异常: ' : failure}${reply.error}`)
      return fail(reply.thrown ? '测试失败: ' : failure, reply.error)
    }
    passed.forEach((line, index) => appendWizardLog(index ? 'INFO' : 'SUCCESS', line))
    // Any of the three tests is enough to allow saving.
    testPassed.value = true
    succeed(success)
  })

  const [save, saving] = useBusy(async () => {
    // Validated again without the drawer flag, because a passed drawer test was checked under that
    // flag.
    if (!validateWizardForm()) return
    if (!testPassed.value) return refuse('请先完成测试打印')
    appendWizardLog('INFO', '正在保存配置...')
    const { sql, params } = saveWizardPrinter(form, localNow())
    const reply = await dbRun(sql, params)
    if (!reply.success) {
      appendWizardLog('ERROR', `保存失败: ${reply.error}`)
      return fail('保存失败: ', reply.error)
    }
    appendWizardLog('SUCCESS', '✓ 配置保存成功')
    // Cleared so that a second click does not add the same printer again; the next save needs a
    // new test.
    testPassed.value = false
    succeed(`${brand.name} 打印机添加成功！`)
    onSaved()
  })

  /** The form stays, for the next printer of the same kind. */
  function resetWizard() {
    // The lists of serial ports and system printers also stay, until they are loaded again.
    step.value = 'detect'
    devices.value = []
    selected.value = undefined
    testPassed.value = false
    lines.value = []
  }

  // `reactive` unwraps the refs, so users read and set `wizard.step` without `.value`.
  return reactive({
    brand,
    step,
    form,
    lines,
    devices,
    selected,
    detectionDone,
    testPassed,
    serialPorts,
    systemPrinters,
    detecting,
    testing,
    saving,
    loadSerialPorts,
    detect,
    selectBrandDevice,
    startManualConfig,
    test,
    save,
    resetWizard,
  })
}

export type Wizard = ReturnType<typeof useWizard>
