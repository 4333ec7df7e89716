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

/** In thousandths of a millimetre. */
export interface PaperSize {
  width: number
  height: number
}

const papers = `
  Add-Type -AssemblyName System.Drawing
  $printer = New-Object Drawing.Printing.PrinterSettings -Property @{ PrinterName = $in }
  ConvertTo-Json -Compress @($printer.PaperSizes | ForEach-Object { @{
    kind = $_.RawKind; width = 254 * $_.Width; height = 254 * $_.Height } })`

/** The nearest paper, unless the page would lose more than its margins on it. */
export function fittingPaper(papers: (PaperSize & { kind: number })[], page: PaperSize) {
  const misfit = ({ width, height }: PaperSize) =>
    Math.max(Math.abs(width - page.width), Math.abs(height - page.height))
  const [nearest] = [...papers].sort((one, other) => misfit(one) - misfit(other))
  return nearest && misfit(nearest) <= 5000 ? nearest.kind : undefined
}

/** Windows prints only on the sizes that a printer's driver knows; this is the number of one. */
export async function driverPaper(printer: string, page: PaperSize): Promise<number | undefined> {
  if (process.platform !== 'win32') return
  try {
    const { program, args, env } = powershell(papers, printer)
    const { stdout } = await run(program, args, { env, windowsHide: true, timeout: 5000 })
    return fittingPaper(JSON.parse(stdout), page)
  } catch {
    // The driver's own choice is better than no receipt.
  }
}
