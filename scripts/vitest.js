import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { installTestPrinter } from './testPrinter.js'

/**
 * Runs Vitest with a temporary folder of its own: browsers that end with their test leave files behind.
 * @param {string[]} args
 */
export function runVitest(...args) {
  installTestPrinter()
  const folder = mkdtempSync(join(tmpdir(), 'mensaro-test-'))
  // The print service works as a user of its own.
  chmodSync(folder, 0o755)
  spawn(process.execPath, ['node_modules/vitest/vitest.mjs', ...args, ...process.argv.slice(2)], {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, TMPDIR: folder, TEMP: folder },
  }).on('close', (code) => {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 })
    process.exit(code ?? 1)
  })
}
