import { execFileSync } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'

test.runIf(process.platform === 'linux')(
  'the log-in entry starts this application, whatever its folder is called',
  async () => {
    const config = mkdtempSync(join(tmpdir(), 'mensaro-autostart-'))
    const folder = join(config, '收银 "1" $HOME 100% \\')
    vi.stubEnv('XDG_CONFIG_HOME', config)
    vi.doMock('./build', () => ({ appDir: folder }))
    const { isOpenAtLogin, setOpenAtLogin } = await import('./autostart')

    expect(await isOpenAtLogin()).toBe(false)
    await setOpenAtLogin(true)
    expect(await isOpenAtLogin()).toBe(true)

    // Reads the entry as a desktop does: the value's escapes, then the command line's.
    const entry = readFileSync(join(config, 'autostart', 'mensaro.desktop'), 'utf8')
    const exec = /^Exec=(.*)$/m.exec(entry)![1].replace(/\\\\/g, '\\').replace(/%%/g, '%')
    const parts = execFileSync('sh', ['-c', `printf '%s\\n' ${exec}`], { encoding: 'utf8' })
    expect(parts).toBe(`${process.execPath}\n${join(folder, 'scripts', 'start.js')}\n`)

    await setOpenAtLogin(false)
    expect(await isOpenAtLogin()).toBe(false)
    rmSync(config, { recursive: true })
  },
)
