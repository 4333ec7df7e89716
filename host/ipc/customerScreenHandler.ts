import type { DisplayConfig } from '@/common/displayConfig'
import {
  loadConfigFromDatabase,
  saveAsSwitchedOff,
  saveConfigToDatabase,
} from '@/host/services/customerDisplay/config'
import type {
  ShownCall,
  ShownOrder,
  ShownPayment,
  ShownPromotion,
  ShownResult,
} from '@/host/services/customerDisplay/screens'
import { customerScreenManager as manager } from '@/host/windows/customerScreen'
import { answerWithMessage } from './answer'

const success = true as const
const refused = (message: string) => ({ success: false as const, message })

const answer = <T>(action: string, work: () => T | Promise<T>) =>
  answerWithMessage(`[CustomerScreen] ${action}失败`, work)

const show = (action: string, message: string, work: () => void) =>
  answer(action, () => {
    if (!manager.isOpen()) return refused('副屏未开启')
    work()
    return { success, message }
  })

export const customerScreenHandlers = {
  'customer-screen:get-displays': () =>
    answer('获取显示器列表', async () => ({ success, displays: await manager.getAllDisplays() })),
  'customer-screen:open': (config?: Partial<DisplayConfig>) =>
    answer('开启副屏', async () => {
      const reply = await manager.createWindow(config)
      if (reply.success) saveConfigToDatabase({ ...config, enabled: true })
      return reply
    }),
  'customer-screen:close': () =>
    answer('关闭副屏', async () => {
      const reply = await manager.closeWindow()
      saveAsSwitchedOff()
      return reply
    }),
  'customer-screen:get-config': () =>
    answer('获取配置', () => ({ success, config: loadConfigFromDatabase() })),
  'customer-screen:update-config': (config: Partial<DisplayConfig>) =>
    answer('更新配置', () => {
      if (!saveConfigToDatabase(config)) return refused('保存配置失败')
      if (manager.isOpen()) manager.updateConfig(config)
      return { success, message: '配置已更新' }
    }),
  'customer-screen:get-status': () =>
    answer('获取状态', () => ({ success, status: manager.getStatus() })),
  'customer-screen:clear-idle-timer': () =>
    answer('清除待机计时器', () => {
      manager.clearIdleTimer()
      return { success, message: '待机计时器已清除' }
    }),
  'customer-screen:show-order': (order: ShownOrder) =>
    show('显示订单', '订单已显示到副屏', () => manager.showOrder(order)),
  'customer-screen:show-payment': (payment: ShownPayment) =>
    show('显示支付界面', '支付界面已显示到副屏', () => manager.showPayment(payment)),
  'customer-screen:show-payment-complete': (result: ShownResult) =>
    show('显示支付完成', '支付完成已显示到副屏', () => manager.showPaymentComplete(result)),
  'customer-screen:show-idle': () =>
    show('显示待机界面', '已切换到待机界面', () => manager.showIdle()),
  'customer-screen:show-promotion': (promotion: ShownPromotion) =>
    show('显示促销信息', '促销信息已显示到副屏', () => manager.showPromotion(promotion)),
  'customer-screen:show-call-number': (call: ShownCall) =>
    show('显示叫号', '叫号信息已显示到副屏', () => manager.showCallNumber(call)),
}
