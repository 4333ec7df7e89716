import { askRunningHost } from '../shell/runningHost.js'
import { build } from './build.js'
import { install } from './install.js'

/** Installs and builds what is due, but never under a running till: its pages would be gone. */
export async function prepare() {
  const host = await askRunningHost()
  if (host === 'shown') {
    console.log('程序已在运行，已显示它的窗口')
    process.exit()
  }
  // Whether a host that says nothing holds the store is for the start to find out, and to tell.
  if (host !== 'absent') return
  install()
  build()
}
