/**
 * Holds the default hot keys and finds the entry that a key press means. A press is first reduced
 * to a name such as `F4` or `Ctrl+M`, which is then looked up in a list of entries that the caller
 * passes in.
 */
export interface HotkeyEntry {
  key: string
  action: string
  description: string
  enabled: boolean
  /** A second name under which the key matches. */
  code: string
  modifier?: 'ctrl'
}

const functionKey = (key: string, action: string, description: string): HotkeyEntry => ({
  key,
  action,
  description,
  enabled: true,
  code: key,
})

export const defaultHotkeys: HotkeyEntry[] = [
  functionKey('F1', 'help', '显示快捷键帮助信息'),
  functionKey('F2', 'selectTable', '选择桌台'),
  functionKey('F3', 'searchDish', '聚焦到菜品搜索框'),
  functionKey('F4', 'pending', '保存当前订单为挂单'),
  functionKey('F5', 'retrievePending', '查看并恢复挂单'),
  functionKey('F6', 'discount', '对整单进行打折'),
  functionKey('F7', 'tempDish', '添加临时菜品'),
  functionKey('F8', 'giftDish', '标记选中菜品为赠送'),
  functionKey('F9', 'selectMember', '打开会员选择对话框'),
  functionKey('F10', 'checkout', '打开结账对话框'),
  functionKey('F11', 'fullscreen', '切换全屏显示'),
  functionKey('F12', 'placeOrder', '下单并通知后厨'),
  {
    key: 'Ctrl+0',
    action: 'wipeZero',
    description: '抹零操作',
    enabled: true,
    code: 'ControlLeft+Digit0',
    modifier: 'ctrl',
  },
  {
    key: 'Ctrl+M',
    action: 'freeOrder',
    description: '免单操作',
    enabled: true,
    code: 'ControlLeft+KeyM',
    modifier: 'ctrl',
  },
]

interface KeyPress {
  key: string
  ctrlKey: boolean
  altKey: boolean
  shiftKey: boolean
  metaKey: boolean
  /** The press goes to a text field. */
  inField: boolean
}

/**
 * Names that still work while a text field has the focus. F3, F8, F11 and Ctrl+M are missing, so
 * those presses stay with the field.
 */
const passFields = ['F1', 'F2', 'F4', 'F5', 'F6', 'F7', 'F9', 'F10', 'F12', 'Ctrl+0']

export function findHotkey(entries: HotkeyEntry[], press: KeyPress): HotkeyEntry | undefined {
  const isFunctionKey = /^F([1-9]|1[0-2])$/.test(press.key)
  // Another modifier beside Ctrl makes a different combination, so Ctrl+Shift+M finds nothing.
  // Function keys do not need this and match whatever is held.
  const isPlainCtrl = press.ctrlKey && !press.altKey && !press.shiftKey && !press.metaKey
  if (!isFunctionKey && !isPlainCtrl) return undefined
  const name = isFunctionKey ? press.key : `Ctrl+${press.key.toUpperCase()}`
  if (press.inField && !passFields.includes(name)) return undefined
  // The first match decides: if it is switched off, a later entry of the same name is not tried.
  const entry = entries.find(({ key, code }) => key === name || code === name)
  return entry?.enabled ? entry : undefined
}

const common = ['F1', 'F4', 'F5', 'F8', 'F9', 'F10', 'F11', 'F12']

/** The few keys worth knowing by heart, in the order of the keyboard. */
export function commonHotkeys(entries: HotkeyEntry[]): HotkeyEntry[] {
  // Searched from the end because `includes` also finds `F1` in `F12`: that key matches at 0 and
  // at 7, and the last match gives its true place, 7.
  const rank = ({ key }: HotkeyEntry) => common.findLastIndex((name) => key.includes(name))
  return entries
    .filter((entry) => rank(entry) >= 0)
    .slice(0, 8)
    .toSorted((a, b) => rank(a) - rank(b))
}
