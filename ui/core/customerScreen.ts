/*
 * Sends orders, payments and the idle picture to the customers' display. Before each of them the
 * host is asked for the display's status, and nothing is sent unless it is open. Errors thrown on
 * the way end in the console, so callers may leave the promises unawaited.
 */
import { ref } from 'vue'
import type { Bridge } from '@/host/bridge/bridge'
import { createLogger } from './log'

const log = createLogger('CustomerScreen')

type Screen = Bridge['customerScreen']

/** The customers' display, as far as one is open; its failures never reach the cashier. */
export function useCustomerScreen() {
  // Each call of `useCustomerScreen` has its own two flags, which change only when a status is
  // asked for.
  const isAvailable = ref(false)
  const isOpen = ref(false)

  async function checkAvailability(): Promise<boolean> {
    try {
      const reply = await window.mensaro.customerScreen.getStatus()
      // Any answer from the host counts as available; open also needs a successful reply.
      isAvailable.value = true
      isOpen.value = reply.success && reply.status.isOpen
    } catch (error) {
      isAvailable.value = false
      isOpen.value = false
      console.error('[副屏] 查询状态失败:', error)
    }
    return isOpen.value
  }

  // Takes a function rather than a promise, so that the call to the host isn't made before the
  // status is known.
  async function show(screen: () => Promise<unknown>) {
    if (!(await checkAvailability())) return
    try {
      await screen()
    } catch (error) {
      console.error('[副屏] 更新显示失败:', error)
    }
  }

  return {
    isAvailable,
    isOpen,
    checkAvailability,
    showOrder: (order: Parameters<Screen['showOrder']>[0]) => {
      log.debug('showOrder', order)
      return show(() => window.mensaro.customerScreen.showOrder(order))
    },
    showPayment: (payment: Parameters<Screen['showPayment']>[0]) =>
      show(() => window.mensaro.customerScreen.showPayment(payment)),
    showPaymentComplete: (result: Parameters<Screen['showPaymentComplete']>[0]) =>
      show(() => window.mensaro.customerScreen.showPaymentComplete(result)),
    showIdle: () => show(() => window.mensaro.customerScreen.showIdle()),
  }
}
