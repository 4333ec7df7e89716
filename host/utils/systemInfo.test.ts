/*
 * Checks which serial number goes into the machine id, for the uploads and for the update check. A
 * shell script placed first in `PATH` plays the Windows command, while the platform is reported as
 * `win32`, so the real lookup code runs on Linux.
 */
import { createHash } from 'node:crypto'
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { cpus, hostname, tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { getAppVersion } from '@/host/updater'
import { getMachineId } from './systemInfo'

/** As on Windows, with a command that tells the board's serial number. */
function onWindows(output: string, command = 'wmic'): void {
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-board-'))
  // The backslashes reach the script as they are; it is the shell's `printf` that turns `\r` and
  // `\n` into control characters.
  writeFileSync(join(folder, command), `#!/bin/sh\nprintf '${output}'\n`)
  chmodSync(join(folder, command), 0o755)
  // A later call in the same test puts its folder before the earlier ones, so the newest script
  // answers.
  vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32')
  onTestFinished(() => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true })
  })
}

const idOf = (serial: string) =>
  createHash('md5')
    .update(cpus()[0].model + serial)
    .digest('hex')

const withSerial = 'SerialNumber  \\r\\r\\nPF3ABC12  \\r\\r\\n\\r\\r\\n'

test.runIf(process.platform === 'linux')(
  'without a serial number the uploads name the host, and the update check stays as it was',
  async () => {
    onWindows(withSerial)
    expect(await getMachineId()).toBe(idOf('PF3ABC12'))
    // A heading with no number below it counts as no serial.
    onWindows('SerialNumber\\r\\r\\n')
    expect(await getMachineId()).toBe(idOf(hostname()))
    expect((await getAppVersion()).machineId).toBe(idOf(''))
    // Even a readable serial must leave the update check's id as it is.
    onWindows(withSerial)
    expect((await getAppVersion()).machineId).toBe(idOf(''))
  },
)

test.runIf(process.platform === 'linux')(
  'a Windows without wmic tells the same number',
  async () => {
    onWindows('PF3ABC12\\r\\n', 'powershell.exe')
    expect(await getMachineId()).toBe(idOf('PF3ABC12'))
  },
)
