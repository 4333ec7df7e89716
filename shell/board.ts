import { execFile } from 'node:child_process'
import { readFile } from 'node:fs/promises'
import { promisify } from 'node:util'
import { runPowershell } from './powershell'

// A hanging system service must not keep a report waiting.
const options = { timeout: 5000, windowsHide: true }
const run = promisify(execFile)

const boards = 'Get-WmiObject Win32_BaseBoard | ForEach-Object SerialNumber'

async function readWindowsSerial(): Promise<string> {
  try {
    const { stdout } = await run('wmic', ['baseboard', 'get', 'serialnumber'], options)
    // Its lines end in two carriage returns and a line feed.
    const [, serial] = stdout.replace(/\r*\n$/, '').split('\n')
    if (serial === undefined) throw new Error('wmic 未返回主板序列号')
    return serial.trim()
  } catch (error) {
    // Windows 11 no longer brings it along.
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error
    const [serial] = (await runPowershell(boards, null, options)).split(/\r?\n/)
    if (!serial) throw new Error('PowerShell 未返回主板序列号', { cause: error })
    return serial.trim()
  }
}

/**
 * The serial number of this computer's board; fails where the system does not tell it. Linux tells
 * it to the administrator only, so the caller names the file to read, and one for when it is missing.
 */
export async function readBoardSerial(linuxFile: string, otherFile = linuxFile): Promise<string> {
  switch (process.platform) {
    case 'win32':
      return readWindowsSerial()
    case 'darwin': {
      const command = 'ioreg -l | grep IOPlatformSerialNumber'
      const { stdout } = await run('/bin/sh', ['-c', command], options)
      const [, serial] = stdout.split('=')
      if (serial === undefined) throw new Error('ioreg 未返回序列号')
      return serial.trim().replaceAll('"', '')
    }
    case 'linux':
      return (await readFile(linuxFile, 'utf8').catch(() => readFile(otherFile, 'utf8'))).trim()
    default:
      return ''
  }
}
