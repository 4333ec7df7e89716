import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { escapeHtml } from '@/common/html'
import { appDir } from './build'
import { xdgConfigDir } from './paths'
import { runPowershell } from './powershell'

/** Node alone would start nothing, so the entry names the start script too. */
const command = (): string[] => [process.execPath, join(appDir, 'scripts', 'start.js')]

/** The file in which this system keeps a program that starts at log-in. */
function entryFile(): { path: string; content: string } {
  if (process.platform === 'darwin') {
    const name = 'com.quorvel.mensaro'
    const text = (value: string) => `<string>${escapeHtml(value)}</string>`
    return {
      path: join(homedir(), 'Library', 'LaunchAgents', `${name}.plist`),
      content: `<?xml version="1.0" encoding="UTF-8"?>
<plist version="1.0"><dict>
<key>Label</key>${text(name)}
<key>ProgramArguments</key><array>${command().map(text).join('')}</array>
<key>WorkingDirectory</key>${text(appDir)}
<key>RunAtLoad</key><true/>
</dict></plist>
`,
    }
  }
  // The quoting rules of these files: first for the command line, then for the value.
  const quoted = command().map(
    (part) => `"${part.replace(/["`$\\]/g, '\\$&').replace(/%/g, '%%')}"`,
  )
  const value = (text: string) => text.replace(/\\/g, '\\\\')
  return {
    path: join(xdgConfigDir(), 'autostart', 'mensaro.desktop'),
    content: `[Desktop Entry]
Type=Application
Name=Mensaro
Exec=${value(quoted.join(' '))}
Path=${value(appDir)}
`,
  }
}

const windowsEntry = `"${command().join('" "')}" --background`

function inRegistry(script: string): Promise<string> {
  const key = `$key = 'HKCU:\\Software\\Microsoft\\Windows\\CurrentVersion\\Run'\n`
  return runPowershell(key + script, windowsEntry)
}

/** Makes the application start when this user logs in, or no longer. */
export async function setOpenAtLogin(open: boolean): Promise<void> {
  if (process.platform === 'win32') {
    await inRegistry(
      open
        ? `Set-ItemProperty $key Mensaro $in`
        : `Remove-ItemProperty $key Mensaro -ErrorAction Ignore`,
    )
    return
  }
  const { path, content } = entryFile()
  if (!open) return rmSync(path, { force: true })
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, content)
}

/** Whether this application, from this folder, starts at log-in. */
export async function isOpenAtLogin(): Promise<boolean> {
  if (process.platform === 'win32')
    return (await inRegistry(`(Get-Item $key).GetValue('Mensaro')`)) === windowsEntry
  const { path, content } = entryFile()
  try {
    return readFileSync(path, 'utf8') === content
  } catch {
    return false
  }
}
