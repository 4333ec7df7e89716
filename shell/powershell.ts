import { execFile, type ExecFileOptions } from 'node:child_process'
import { promisify } from 'node:util'

/**
 * The command line that runs a PowerShell script and answers in UTF-8. Values never become part
 * of the script: it reads them from `$in`, which holds `input`.
 */
export function powershell(script: string, input: unknown = null) {
  const prologue = `
    $ErrorActionPreference = 'Stop'
    $ProgressPreference = 'SilentlyContinue'
    [Console]::OutputEncoding = New-Object Text.UTF8Encoding $false
    $in = ConvertFrom-Json $env:MENSARO_INPUT`
  return {
    program: 'powershell.exe',
    args: [
      '-NoProfile',
      '-NonInteractive',
      '-EncodedCommand',
      Buffer.from(`${prologue}\n${script}`, 'utf16le').toString('base64'),
    ],
    env: { ...process.env, MENSARO_INPUT: JSON.stringify(input) },
  }
}

/** What a script prints. */
export async function runPowershell(
  script: string,
  input?: unknown,
  limits: Pick<ExecFileOptions, 'timeout' | 'maxBuffer'> = {},
): Promise<string> {
  const { program, args, env } = powershell(script, input)
  const { stdout } = await promisify(execFile)(program, args, { env, windowsHide: true, ...limits })
  return stdout.trim()
}
