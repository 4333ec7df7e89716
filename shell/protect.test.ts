/*
 * Protects a text, then reads it back after simulated restarts, first with the same key file and
 * then without it. Each start loads the module afresh, since it keeps its keys in memory.
 */
import { mkdtempSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, test, vi } from 'vitest'

/** A fresh start of the application, as another run or on another computer. */
async function startWith(dataDir: string) {
  vi.resetModules()
  vi.stubEnv('MENSARO_DATA_DIR', dataDir)
  // With no session bus to reach, the system's key storage fails and the key comes from
  // `data.key`.
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere')
  return import('./protect')
}

test.runIf(process.platform === 'linux')(
  'a protected text is readable in a later run, and nowhere else',
  async () => {
    const dataDir = mkdtempSync(join(tmpdir(), 'mensaro-protect-'))
    const { protectText } = await startWith(dataDir)
    const stored = protectText('密钥 123')
    expect(stored).not.toContain('123')
    expect(protectText('密钥 123')).not.toBe(stored)
    expect(statSync(join(dataDir, 'data.key')).mode & 0o777).toBe(0o600)

    const later = await startWith(dataDir)
    expect(later.unprotectText(stored)).toBe('密钥 123')
    expect(later.unprotectText('never protected')).toBe('never protected')
    // This cuts 5 of the 10 encrypted bytes, so the authentication tag no longer matches.
    expect(later.unprotectText(stored.slice(0, -8))).toBeNull()

    rmSync(join(dataDir, 'data.key'))
    const elsewhere = await startWith(dataDir)
    expect(elsewhere.unprotectText(stored)).toBeNull()
    rmSync(dataDir, { recursive: true })
  },
)
