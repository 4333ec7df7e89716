import { spawnSync } from 'node:child_process'
import { onPath } from '../shell/onPath.js'

export const canInstallPackages = () => !!onPath('apt-get') && process.getuid?.() === 0

const PAUSE_SECONDS = 5
const MOST_PAUSES = 60

/** `apt-get` itself waits only for some of its locks. */
function apt(/** @type {string[]} */ ...args) {
  for (let pauses = 0; ; pauses++) {
    const { status, stderr } = spawnSync('apt-get', args, {
      stdio: ['ignore', 'inherit', 'pipe'],
      encoding: 'utf8',
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C' },
    })
    if (status === 0) return true
    if (!/Could not get lock/.test(stderr) || pauses === MOST_PAUSES) {
      console.error(stderr)
      return false
    }
    if (pauses === 0) console.log('另一个安装程序正在运行，等待它结束…')
    spawnSync('sleep', [String(PAUSE_SECONDS)])
  }
}

/**
 * Installs packages of Debian, and answers whether they are there.
 * @param {string[]} names
 */
export function installPackages(names) {
  console.log(`正在安装系统组件: ${names.join(' ')}`)
  return apt('update') && apt('install', '-y', '--no-install-recommends', ...names)
}
