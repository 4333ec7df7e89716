/*
 * Turns key presses on the window into named cashier actions. The switch and the key list live in
 * module state that `loadHotkeyConfig` fills and the listener reads anew at each press, so a
 * reload takes effect without registering again. While no list has been loaded, key presses pass
 * by untouched, though the help text then falls back on the defaults.
 */
import { pick, readSettings } from '@/ui/lib/settings/fields'
import { defaultHotkeys, findHotkey, type HotkeyEntry } from '@/ui/lib/settings/hotkeys'
import { cashierKeys } from '@/ui/lib/settings/keys'
import { dbQuery } from './database'
import { takesText } from './textField'

let enabled = true
let hotkeys: HotkeyEntry[] | null = null

export async function loadHotkeyConfig(): Promise<HotkeyEntry[] | null> {
  try {
    const stored = await readSettings(dbQuery, pick(cashierKeys, 'enable_hotkey', 'hotkey_config'))
    enabled = stored.enable_hotkey
    hotkeys = stored.hotkey_config
  } catch (error) {
    // Both assignments come after the read, so a failed read leaves the earlier settings in force.
    console.error('加载快捷键配置失败:', error)
  }
  return hotkeys
}

type Handler = (action: string, event: KeyboardEvent) => unknown

/** Hands the cashier's keys to the handler until the returned function is called. */
export function registerHotkeys(handler: Handler): () => void {
  async function onKeydown(event: KeyboardEvent) {
    if (!enabled || !hotkeys) return
    const inField = takesText(event.target)
    const { key, ctrlKey, altKey, shiftKey, metaKey } = event
    const entry = findHotkey(hotkeys, { key, ctrlKey, altKey, shiftKey, metaKey, inField })
    if (!entry) return
    // Has to come before the `await`, since the browser would otherwise have acted on the key
    // already.
    event.preventDefault()
    try {
      await handler(entry.action, event)
    } catch (error) {
      console.error('快捷键处理失败:', error)
    }
  }
  window.addEventListener('keydown', onKeydown)
  return () => window.removeEventListener('keydown', onKeydown)
}

export function getHotkeyHelp() {
  const keys = (hotkeys ?? defaultHotkeys).filter((entry) => entry.enabled)
  const lines = keys.map(({ key, description }) => `${key}: ${description}`)
  return {
    title: '快捷键帮助',
    content: ['=== 收银台快捷键 ===', '', ...lines].join('\n'),
    keys,
  }
}
