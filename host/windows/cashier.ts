/*
 * Keeps at most one cashier window in `cashierWindow`; opening and closing both pass through
 * `inTurn`, so neither sees the other's half-done work.
 */
import { giveBridge } from '@/host/bridge/server'
import { openWindow, type AppWindow } from '@/shell/windows'
import { pageAddress } from './main'
import { joinTill } from './till'
import { takeTurns } from './turns'

let cashierWindow: AppWindow | undefined
const inTurn = takeTurns()

async function open(): Promise<void> {
  const window = await openWindow()
  cashierWindow = window
  window.once('closed', () => {
    // Closing clears the variable at once, so this event may come after a successor was stored;
    // without the comparison it would forget the new window.
    if (cashierWindow === window) cashierWindow = undefined
  })
  window.once('ready', () => window.show('fullscreen'))
  joinTill(window)
  giveBridge(window)
  await window.load(pageAddress('/cashier?fullscreen=true'))
}

/** The cashier route in a full-screen window of its own; there is at most one. */
export const createCashierWindow = (): Promise<void> =>
  inTurn(() => {
    if (!cashierWindow) return open()
    cashierWindow.show('fullscreen')
    cashierWindow.focus()
  })

export const closeCashierWindow = (): Promise<void> =>
  inTurn(() => {
    cashierWindow?.close()
    cashierWindow = undefined
  })
