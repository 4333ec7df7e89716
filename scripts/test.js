import { spawn } from 'node:child_process'
import { install } from './install.js'
import { runVitest } from './vitest.js'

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

runVitest('run')
