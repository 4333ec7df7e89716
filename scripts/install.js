import { spawnSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { dirname, join, resolve } from 'node:path'
import { findBrowser } from '../shell/browserPath.js'
import { onPath } from '../shell/onPath.js'
import { canInstallPackages, installPackages } from './systemPackages.js'

const stamp = 'node_modules/.installed'

/**
 * @param {string} program
 * @param {string[]} args
 * @param {NodeJS.ProcessEnv} [env]
 */
const succeeds = (program, args, env) =>
  spawnSync(program, args, {
    stdio: ['ignore', 'inherit', 'inherit'],
    env: { ...process.env, ...env },
    shell: process.platform === 'win32',
  }).status === 0

/** @param {string} message */
function giveUp(message) {
  console.error(`\n${message}`)
  process.exit(1)
}

const hasChineseFont = () =>
  spawnSync('fc-list', [':lang=zh', 'family'], { encoding: 'utf8' }).stdout?.trim()

/** @param {boolean} compiles Whether the SQLite binding may have to be compiled. */
function installSystemPackages(compiles) {
  const tools = ['python3', 'make', 'g++'].filter((tool) => !onPath(tool))
  // By the names of Debian's packages.
  const missing = [
    ...(findBrowser() ? [] : ['chromium']),
    ...(hasChineseFont() ? [] : ['fonts-noto-cjk', 'fonts-noto-color-emoji']),
    // Shows message boxes and file dialogs.
    ...(onPath('yad') ? [] : ['yad']),
    ...(compiles ? tools : []),
  ]
  if (missing.length === 0) return
  if (canInstallPackages() && installPackages(missing)) return
  const names = missing.join(' ')
  giveUp(
    `缺少系统组件: ${names}\n` +
      (onPath('apt-get')
        ? `请以 root 身份运行: apt-get install --no-install-recommends ${names}`
        : '请用系统的软件包管理器安装后重试。'),
  )
}

const sqliteWorks = () =>
  spawnSync(process.execPath, ['-e', "new (require('better-sqlite3'))(':memory:')"]).status === 0

/** @param {string} installed What the stamp is to say. */
function installNpmPackages(installed) {
  console.log('正在安装 npm 软件包…')
  const nodeFolder = dirname(process.execPath)
  const headers = resolve(nodeFolder, '..')
  const env = {
    PATH: `${nodeFolder}${process.platform === 'win32' ? ';' : ':'}${process.env.PATH}`,
    // The SQLite binding is compiled where no built one can be fetched; Node brings its headers along.
    ...(existsSync(join(headers, 'include/node/node.h')) && { npm_config_nodedir: headers }),
  }
  // `npm install` brings only what has changed, and a till without network keeps its packages. But it would
  // also keep the half packages of an installation that broke off, and a binding built for another Node.
  const before = existsSync(stamp) && sqliteWorks() && readFileSync(stamp, 'utf8')
  const command = before ? ['install', '--no-save'] : ['ci']
  rmSync(stamp, { force: true })
  // With NODE_ENV=production npm would leave out what builds the application.
  if (succeeds('npm', [...command, '--include=dev', '--loglevel=error'], env))
    return writeFileSync(stamp, installed)
  // npm has put back what an update had changed.
  if (before) writeFileSync(stamp, before)
  giveUp(
    'npm 软件包安装失败，原因见上。请检查网络；若 better-sqlite3 编译失败，请先安装 python3、make 和 C++ 编译器。',
  )
}

/** Brings what is missing on this computer; returns at once when everything is there. */
export function install() {
  // Vite needs the versions that brought this.
  if (!process.features.require_module)
    giveUp(`需要 Node.js 20.19+ 或 22.12+，当前为 ${process.version}`)
  const wanted = createHash('sha256')
    .update(readFileSync('package-lock.json'))
    .update(process.versions.modules)
    .digest('hex')
  const installed = existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted
  if (installed && findBrowser()) return
  if (process.platform === 'linux') installSystemPackages(!installed)
  else if (!findBrowser()) giveUp('未找到浏览器，请安装 Google Chrome 或 Microsoft Edge 后重试。')
  if (!installed) installNpmPackages(wanted)
}
