import { spawn } from 'node:child_process'
import { install } from './install.js'

install()
// One file after the other, so that none takes the processor from another.
const args = ['bench', '--run', '--no-file-parallelism', ...process.argv.slice(2)]
spawn(process.execPath, ['node_modules/vitest/vitest.mjs', ...args], {
  stdio: ['ignore', 'inherit', 'inherit'],
}).on('close', (code) => process.exit(code ?? 1))
