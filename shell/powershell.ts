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
