import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { install } from './install.js'

install()

/**
 * Runs a package's program; its output comes in one piece, so that several can run side by side.
 * @param {string} program
 * @param {string[]} args
 */
const check = (program, ...args) =>
  new Promise((resolve) => {
    const child = spawn(process.execPath, [`node_modules/${program}`, ...args])
    /** @type {Buffer[]} */
    const output = []
    child.stdout.on('data', (chunk) => output.push(chunk))
    child.stderr.on('data', (chunk) => output.push(chunk))
    child.on('close', (code) => {
      if (code !== 0) console.log(`${Buffer.concat(output)}`)
      resolve(code === 0)
    })
  })

console.log('正在检查格式、代码规范和类型…')
const checks = await Promise.all([
  check('prettier/bin/prettier.cjs', '--check', '.'),
  check('eslint/bin/eslint.js', '.'),
  check('vue-tsc/bin/vue-tsc.js', '--noEmit'),
])
if (!checks.every(Boolean)) process.exit(1)

// Browsers that end with their test leave files behind.
const folder = mkdtempSync(join(tmpdir(), 'mensaro-test-'))
// The print service works as a user of its own.
chmodSync(folder, 0o755)
spawn(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...process.argv.slice(2)], {
  stdio: ['ignore', 'inherit', 'inherit'],
  env: { ...process.env, TMPDIR: folder, TEMP: folder },
}).on('close', (code) => {
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  process.exit(code ?? 1)
})
