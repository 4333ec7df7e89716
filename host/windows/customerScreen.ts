import { isDeepStrictEqual } from 'node:util'
import { defaultDisplayConfig, type DisplayConfig } from '@/common/displayConfig'
import { messageOf } from '@/common/error'
import type { EventChannel } from '@/host/bridge/events'
import { giveBridge, sendTo, type Payload } from '@/host/bridge/server'
import * as screens from '@/host/services/customerDisplay/screens'
import { createLogger } from '@/host/utils/log'
import { displays, watchDisplays, type Display } from '@/shell/displays'
import { hasDisplay, placesWindows } from '@/shell/hasDisplay'
import { pagesOrigin } from '@/shell/pages'
import { openWindow, type AppWindow } from '@/shell/windows'
import { tillWindows } from './till'
import { takeTurns } from './turns'

const log = createLogger('CustomerScreen')

const RESULT_STAYS = 3000
const CALL_STAYS = 15_000
const CRASHES_AGAIN_WITHIN = 60_000

/** Left to itself it takes the screen beside the main one, or the second of two that mirror. */
export function selectDisplay<D extends Pick<Display, 'bounds'>>(
  all: D[],
  index = -1,
): D | undefined {
  if (index === -1) return all.find(({ bounds }) => bounds.x !== 0 || bounds.y !== 0) ?? all[1]
  if (!all[index]) log.warn('无效的显示器索引:', index)
  return all[index]
}

/** Without a screen there is nothing to cover. */
async function coversTill({ bounds }: Display): Promise<boolean> {
  if (!hasDisplay()) return false
  const covered = await Promise.all(tillWindows().map((window) => window.isWithin(bounds)))
  return covered.includes(true)
}

const refused = (message: string) => ({ success: false as const, message })

/** Has the page begin in its colour, before the configuration reaches it. */
const beginWith = (background: string) => `{
  const sheet = new CSSStyleSheet()
  sheet.insertRule(':root {}')
  sheet.cssRules[0].style.setProperty('--background', ${JSON.stringify(background)})
  document.adoptedStyleSheets = [sheet]
}`

const placeOf = ({ id, bounds }: Display) => ({ id, bounds })

/** The window that faces the guests, and the timers that bring it back to its idle screen. */
class CustomerScreenManager {
  private customerWindow?: AppWindow
  private currentDisplay?: Display
  private config = defaultDisplayConfig
  private currentMode: 'idle' | 'order' | 'payment' | 'call-number' = 'idle'
  private idleTimer?: NodeJS.Timeout
  private completeTimer?: NodeJS.Timeout
  private endWatch?: () => void
  private readonly inTurn = takeTurns()

  async getAllDisplays() {
    return (await displays()).map(({ name, ...display }, index) => ({
      ...display,
      index,
      label: name || `显示器 ${index + 1}`,
      primary: index === 0,
    }))
  }

  createWindow(config?: Partial<DisplayConfig>) {
    return this.inTurn(async () => {
      this.config = { ...this.config, ...config }
      this.close()
      return this.openOnDisplay()
    })
  }

  private async openOnDisplay(sameAsBefore?: Display) {
    try {
      const display = sameAsBefore ?? selectDisplay(await displays(), this.config.displayIndex)
      if (!display) return refused('未找到可用的外部显示器')
      if (!placesWindows())
        return refused(
          '当前桌面（Wayland）无法把副屏放到指定的显示器上，请安装 Xwayland 并重新登录后再试',
        )
      if (await coversTill(display))
        return refused('收银界面正在这台显示器上，副屏会把它完全遮住，请选择另一台显示器')
      await this.open(display)
      return { success: true as const, message: '副屏已开启', display: placeOf(display) }
    } catch (error) {
      log.error('创建窗口失败:', error)
      this.close()
      return refused(`创建窗口失败：${messageOf(error)}`)
    }
  }

  private async open(display: Display): Promise<void> {
    const window = await openWindow()
    // Until it is shown, the new window would take what is typed.
    tillWindows().at(-1)?.focus()
    this.customerWindow = window
    this.currentDisplay = display
    const isCurrent = () => this.customerWindow === window

    this.endWatch?.()
    this.endWatch = watchDisplays({
      // The system would move the window over the till, where no finger can close it.
      removed: ({ id }) => id === display.id && this.closePage(),
      added: () =>
        void this.inTurn(() =>
          this.endWatch && !this.isOpen() ? this.openOnDisplay() : undefined,
        ),
      unchanged: () =>
        void this.inTurn(() => this.keepInPlace(window, display)).catch((error) =>
          log.error('检查副屏位置失败:', error),
        ),
    })
    // Closed by somebody, it stays closed.
    window.once('closed', () => isCurrent() && this.close())
    window.on('loaded', () => {
      if (!isCurrent()) return
      this.sendConfig()
      this.showIdle()
    })
    giveBridge(window)
    window.inject(beginWith(this.config.backgroundColor))
    window.once('ready', () => isCurrent() && window.showOn(display))
    const load = () => window.load(`${pagesOrigin}/customer-display/`)
    let crashedAt = 0
    window.on('gone', () => {
      if (!isCurrent()) return
      // Each crash asks the staff what to do, and must not go on asking.
      if (Date.now() - crashedAt < CRASHES_AGAIN_WITHIN) return this.close()
      crashedAt = Date.now()
      load().catch((error) => log.error('重新加载失败:', error))
    })
    await load()
  }

  /**
   * A screen that was away for a moment, or the till's own, may have left the window over the till.
   * It closes then, and is back on its screen as soon as the till is not there.
   */
  private async keepInPlace(window: AppWindow, place: Display): Promise<void> {
    if (this.isOpen()) {
      if (this.customerWindow !== window || !window.isVisible) return
      if ((await window.isWithin(place.bounds)) && !(await coversTill(place))) return
      if (this.customerWindow !== window) return
      this.closePage()
    }
    // A screen that has slept may have another id, and another index.
    const display = (await displays()).find(({ bounds }) => isDeepStrictEqual(bounds, place.bounds))
    if (this.endWatch && display) await this.openOnDisplay(display)
  }

  closeWindow() {
    return this.inTurn(() => {
      this.close()
      return { success: true as const, message: '副屏已关闭' }
    })
  }

  private close(): void {
    this.endWatch?.()
    this.endWatch = undefined
    this.closePage()
  }

  private closePage(): void {
    this.clearIdleTimer()
    this.clearCompleteTimer()
    this.customerWindow?.close()
    this.customerWindow = this.currentDisplay = undefined
  }

  isOpen(): boolean {
    return this.customerWindow !== undefined
  }

  getStatus() {
    const { currentMode, config, currentDisplay } = this
    return {
      isOpen: this.isOpen(),
      currentMode,
      config,
      display: currentDisplay ? placeOf(currentDisplay) : null,
    }
  }

  updateConfig(config: Partial<DisplayConfig>) {
    this.config = { ...this.config, ...config }
    this.sendConfig()
    return { success: true as const, message: '配置已更新' }
  }

  private sendConfig(): void {
    this.sendToScreen('customer-screen:config', this.config)
  }

  /** Answers whether there was a window to send it to. */
  sendToScreen<C extends EventChannel>(channel: C, ...message: Payload<C>): boolean {
    sendTo(this.customerWindow, channel, ...message)
    return this.isOpen()
  }

  private show(screen: screens.Screen): void {
    log.debug('显示界面:', screen.mode)
    this.sendToScreen('customer-screen:update', screen)
  }

  private idleAfter(milliseconds: number): NodeJS.Timeout {
    return setTimeout(() => this.showIdle(), milliseconds)
  }

  clearIdleTimer(): void {
    clearTimeout(this.idleTimer)
  }

  private clearCompleteTimer(): void {
    clearTimeout(this.completeTimer)
  }

  showIdle(): void {
    this.currentMode = 'idle'
    // A timer calls this too, and must not fail over a configuration without its content.
    this.show(screens.idleScreen(this.config.idleContent ?? defaultDisplayConfig.idleContent))
  }

  showOrder(order: screens.ShownOrder): void {
    this.clearIdleTimer()
    this.clearCompleteTimer()
    this.currentMode = 'order'
    this.show(screens.orderScreen(order))
    if (this.config.idleTimeout > 0) this.idleTimer = this.idleAfter(this.config.idleTimeout * 1000)
  }

  showPayment(payment: screens.ShownPayment): void {
    this.clearIdleTimer()
    this.clearCompleteTimer()
    this.currentMode = 'payment'
    this.show(screens.paymentScreen(payment))
  }

  showPaymentComplete(result: screens.ShownResult): void {
    this.clearCompleteTimer()
    this.show(screens.resultScreen(result))
    this.completeTimer = this.idleAfter(RESULT_STAYS)
  }

  showPromotion(promotion: screens.ShownPromotion): void {
    this.currentMode = 'idle'
    this.show(screens.promotionScreen(promotion))
  }

  showCallNumber(call: screens.ShownCall): void {
    this.clearIdleTimer()
    this.clearCompleteTimer()
    this.currentMode = 'call-number'
    this.show(screens.callScreen(call))
    this.idleTimer = this.idleAfter(CALL_STAYS)
  }
}

export const customerScreenManager = new CustomerScreenManager()
