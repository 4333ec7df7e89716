import { execFile } from 'node:child_process'
import { promisify } from 'node:util'
import { MEGABYTE } from '@/common/fileSize'
import { runPowershell } from './powershell'

const run = promisify(execFile)

/** Only Windows keeps an inventory of printers with their ports and drivers. */
export const hasPrinterInventory = process.platform === 'win32'

const inventory = `
  $read = 'Name', 'PortName', 'DriverName', 'Status', 'PrinterState', 'PrinterStatus', 'Local',
    'Network', 'Default', 'DeviceID', 'Comment', 'Location'
  Get-WmiObject Win32_Printer -Property $read | Select-Object $read | ConvertTo-Json -Compress`

/** The inventory as JSON text: a list, one record for a single printer, or nothing. */
export const readPrinterInventory = (): Promise<string> =>
  runPowershell(inventory, null, { maxBuffer: 10 * MEGABYTE })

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

type DriverPaper = PaperSize & { kind: number }

/** The nearest paper, unless the page would lose more than its margins on it. */
export function fittingPaper(papers: DriverPaper[], page: PaperSize) {
  const misfit = ({ width, height }: PaperSize) =>
    Math.max(Math.abs(width - page.width), Math.abs(height - page.height))
  const [nearest] = [...papers].sort((one, other) => misfit(one) - misfit(other))
  return nearest && misfit(nearest) <= 5000 ? nearest.kind : undefined
}

const PAPERS_STAY = 5 * 60_000

/** By printer: starting PowerShell for them takes longer than the page itself. */
const knownPapers = new Map<string, { papers: DriverPaper[]; readAt: number }>()

export const forgetPapers = (): void => knownPapers.clear()

async function readPapers(printer: string): Promise<DriverPaper[]> {
  const known = knownPapers.get(printer)
  if (known && Date.now() - known.readAt < PAPERS_STAY) return known.papers
  const found: DriverPaper[] = JSON.parse(await runPowershell(papers, printer, { timeout: 5000 }))
  knownPapers.set(printer, { papers: found, readAt: Date.now() })
  return found
}

/** Windows prints only on the sizes that a printer's driver knows; this is the number of one. */
export async function driverPaper(printer: string, page: PaperSize): Promise<number | undefined> {
  if (process.platform !== 'win32') return
  try {
    return fittingPaper(await readPapers(printer), page)
  } catch {
    // The driver's own choice is better than no receipt.
  }
}
