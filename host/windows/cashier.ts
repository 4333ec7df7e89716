import { giveBridge } from '@/host/bridge/server'
import { openWindow, type AppWindow } from '@/shell/windows'
import { pageAddress } from './main'

let cashierWindow: Promise<AppWindow> | undefined

async function open(): Promise<AppWindow> {
  const window = await openWindow()
  window.once('closed', () => (cashierWindow = undefined))
  window.once('ready', () => window.show('fullscreen'))
  giveBridge(window)
  await window.load(pageAddress('/cashier?fullscreen=true'))
  return window
}

/** The cashier route in a full-screen window of its own; there is at most one. */
export async function createCashierWindow(): Promise<void> {
  if (cashierWindow) {
    const window = await cashierWindow
    window.show('fullscreen')
    window.focus()
    return
  }
  cashierWindow = open()
  cashierWindow.catch(() => (cashierWindow = undefined))
  await cashierWindow
}

export async function closeCashierWindow(): Promise<void> {
  const window = await cashierWindow
  cashierWindow = undefined
  window?.close()
}
