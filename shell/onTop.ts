import { execFile } from 'node:child_process'
import { hasDisplay } from './hasDisplay'
import { onPath } from './onPath.js'
import { powershell } from './powershell'

const topmost = `
  $user = Add-Type -PassThru -Name User -Namespace Mensaro -MemberDefinition '
    [DllImport("user32.dll", CharSet = CharSet.Unicode)]
    public static extern IntPtr FindWindow(string type, string title);
    [DllImport("user32.dll")]
    public static extern bool SetWindowPos(
      IntPtr window, IntPtr after, int x, int y, int width, int height, uint flags);'
  $window = $user::FindWindow([NullString]::Value, $in)
  # -1 is the topmost place; the flags keep size, position and focus.
  [void]$user::SetWindowPos($window, [IntPtr]-1, 0, 0, 0, 0, 0x13)`

/** Keeps the window with this title above all others, where the system offers a way to ask. */
export function keepOnTop(title: string): void {
  if (!hasDisplay()) return
  const wmctrl = onPath('wmctrl')
  const command =
    process.platform === 'win32'
      ? powershell(topmost, title)
      : wmctrl && { program: wmctrl, args: ['-F', '-r', title, '-b', 'add,above'], env: undefined }
  if (!command) return
  execFile(command.program, command.args, { env: command.env, windowsHide: true }, (error) => {
    if (error) console.warn('窗口无法保持在最前:', error.message)
  })
}
