import { chmodSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { browserIsRunning, openPage } from './browser'

const oldBrowser = `#!/bin/sh
[ "$DISPLAY" ] && exit 1
printf '{"id":1,"result":{"product":"Chrome/140.0.7339.80"}}\\0{"id":2}\\0{"id":3}\\0' >&4
grep -qz Browser.close <&3
`

test.runIf(process.platform === 'linux')(
  'a DISPLAY left by an earlier session ends no start, and a browser that is too old is told',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'mensaro-old-browser-'))
    onTestFinished(() => {
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true })
    })
    writeFileSync(join(folder, 'chromium'), oldBrowser)
    chmodSync(join(folder, 'chromium'), 0o755)
    vi.stubEnv('PATH', `${folder}${delimiter}${process.env.PATH}`)
    vi.stubEnv('MENSARO_DATA_DIR', folder)
    vi.stubEnv('DISPLAY', ':77')
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0')
    await expect(openPage()).rejects.toThrow(/chromium 的版本是 140\.0\.7339\.80，.* 141 或更高/)
    expect(browserIsRunning()).toBe(false)
  },
)
