import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { powershell } from './powershell'

const run = promisify(execFile)

/** Only Windows keeps an inventory of printers with their ports and drivers. */
export const hasPrinterInventory = process.platform === 'win32'

const inventory = `
  Get-WmiObject Win32_Printer |
    Select-Object Name, PortName, DriverName, Status, PrinterState, PrinterStatus, Local, Network,
      Default, DeviceID, Comment, Location |
    ConvertTo-Json -Compress`

/** The inventory as JSON text: a list, one record for a single printer, or nothing. */
export async function readPrinterInventory(): Promise<string> {
  const { program, args, env } = powershell(inventory)
  const { stdout } = await run(program, args, {
    env,
    maxBuffer: 10 * 1024 * 1024,
    windowsHide: true,
  })
  return stdout
}

/** Multicast DNS is part of the other systems; on Windows it is a service of its own. */
export async function isMulticastDnsRunning(): Promise<boolean> {
  if (process.platform !== 'win32') return true
  try {
    const { stdout } = await run('sc', ['query', 'Bonjour Service'], { windowsHide: true })
    return stdout.includes('RUNNING')
  } catch {
    return false
  }
}
