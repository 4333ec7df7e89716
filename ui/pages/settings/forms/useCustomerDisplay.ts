/*
 * Loads the customer display's settings, its open state and the list of monitors, and sends
 * changes, test screens and open or close requests to the host. What goes out passes through
 * config, which fills gaps in the form first. The open state is asked of the host again after
 * opening, closing and switching, and after a failed test, instead of being assumed. Opening,
 * switching and the loads of settings and monitors share one busy flag.
 */
import { computed } from 'vue'
import { defaultDisplayConfig, type DisplayConfig } from '@/common/displayConfig'
import { fail, succeed } from '@/ui/core/actions'
import { granted } from '@/ui/core/granted'
import { useLoad } from '@/ui/core/loading'
import { attempt, failWith, useAttempt } from '@/ui/pages/settings/attempt'
import { useStoredForm } from '@/ui/pages/settings/useForm'

const testOrder = {
  orderNo: 'TEST-001',
  customerNo: 'A-0001',
  totalAmount: 88.5,
  items: [
    { id: 1, name: '宫保鸡丁', quantity: 1, price: 28, specifications: '微辣' },
    { id: 2, name: '鱼香肉丝', quantity: 2, price: 26, specifications: '不要葱' },
    { id: 3, name: '米饭', quantity: 2, price: 2 },
  ],
}

const testPayment = { amount: 88.5, payMethod: 'wechat' }

/**
 * The constant field names let selectIdleMedia write to the matching path in idleContent.
 */
export const idleMedia = {
  image: { name: '图片', field: 'imagePath', extensions: ['jpg', 'jpeg', 'png', 'gif', 'webp'] },
  video: { name: '视频', field: 'videoPath', extensions: ['mp4', 'webm', 'ogg'] },
} as const

/** The settings of the customers' display, which the host stores, and its window. */
export function useCustomerDisplay() {
  const screen = window.mensaro.customerScreen

  async function loadCustomerScreenConfig() {
    const { config } = granted(await screen.getConfig())
    // The host answers a failed read with an empty record.
    if (!('enabled' in config)) throw new Error('无法读取副屏配置')
    return config as DisplayConfig
  }

  // A deep copy, because idleContent is nested and a spread would share it with the defaults.
  const { form, loading, load, maySave } = useStoredForm(
    '加载副屏设置失败：',
    loadCustomerScreenConfig,
    structuredClone(defaultDisplayConfig),
  )
  const status = useLoad(
    '获取副屏状态失败：',
    async () => granted(await screen.getStatus()).status.isOpen,
    false,
  )
  const displays = useLoad(
    '获取显示器列表失败：',
    async () => granted(await screen.getDisplays()).displays,
    [],
  )
  // The three loads run side by side, and none waits for another.
  for (const start of [load, status.load, displays.load]) void start()

  function config(): DisplayConfig {
    // An emptied field is reset in the form itself, so the screen shows what is sent. Zero is
    // kept.
    for (const field of ['idleTimeout', 'themeColor', 'backgroundColor'] as const) {
      Object.assign(form, { [field]: form[field] ?? defaultDisplayConfig[field] })
    }
    // Spreading the form alone would hand over its own idleContent object.
    return { ...form, idleContent: { ...form.idleContent } }
  }

  // Opening stores the whole form, too.
  const toggling = useAttempt('操作失败：', async (enabled: boolean) => {
    if (!maySave()) return
    // The wanted state overrides the form's, which keeps its old value until the host has agreed.
    const reply = await (enabled ? screen.open({ ...config(), enabled }) : screen.close())
    // Read before the reply is judged, so that the state is right after a failure too.
    await status.load()
    if (!reply.success) return failWith(reply, enabled ? '开启副屏失败' : '关闭副屏失败')
    form.enabled = enabled
    succeed(enabled ? '副屏已开启' : '副屏已关闭')
  })

  const switching = useAttempt('切换显示器失败：', async () => {
    // The window is closed first and opened again with the current form. The reply to the opening
    // decides; if that fails, the display is left closed, which the status read then shows.
    await screen.close()
    const reply = await screen.open(config())
    await status.load()
    if (!reply.success) fail('切换显示器失败：', reply.message)
  })

  async function saveCustomerScreenConfig() {
    if (!maySave()) return
    const reply = await screen.updateConfig(config())
    return reply.success ? succeed('副屏设置保存成功') : failWith(reply, '保存失败')
  }

  const selectIdleMedia = (type: keyof typeof idleMedia) =>
    attempt('选择文件失败：', async () => {
      const { name, field, extensions } = idleMedia[type]
      const reply = await window.mensaro.file.selectFile({
        filters: [{ name, extensions: [...extensions] }],
      })
      // The path goes into the form and reaches the host with the next save or opening. A
      // cancelled choice says nothing.
      if (reply.success) form.idleContent[field] = reply.filePath
      else if (!reply.canceled) failWith(reply, '选择文件失败')
    })

  // Sends one screen and answers whether it was shown, which the payment test needs to know before
  // it goes on.
  const show = (
    success: string,
    send: () => ReturnType<typeof screen.showIdle>,
    failure = '测试失败：',
  ) =>
    attempt(failure, async () => {
      const reply = await send()
      if (reply.success) return succeed(success)
      // The display may have been unplugged.
      await status.load()
      return failWith(reply, '显示失败')
    })

  async function testCustomerScreenPayment() {
    const payment = { ...testPayment, message: '请使用微信扫码支付' }
    if (!(await show('测试支付界面已显示到副屏', () => screen.showPayment(payment)))) return
    const result = { ...testPayment, success: true, change: 11.5, message: '支付成功，感谢惠顾！' }
    // The result follows three seconds after the payment screen. It has an attempt of its own,
    // because an error raised in a timer would not reach the one around the first screen.
    setTimeout(() => attempt('测试失败：', () => screen.showPaymentComplete(result)), 3000)
  }

  return {
    form,
    isOpen: status.data,
    displays: displays.data,
    busy: computed(
      () => loading.value || displays.loading.value || toggling.busy || switching.busy,
    ),
    refreshDisplayList: displays.load,
    toggleCustomerScreen: toggling.run,
    switchDisplay: switching.run,
    saveCustomerScreenConfig,
    selectIdleMedia,
    tests: {
      测试订单显示: () => show('测试订单已显示到副屏', () => screen.showOrder(testOrder)),
      测试支付界面: testCustomerScreenPayment,
      返回待机: () => show('已返回待机界面', () => screen.showIdle(), '操作失败：'),
    },
  }
}
