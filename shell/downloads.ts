import { constants } from 'node:fs'
import { copyFile, mkdir, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join, parse } from 'node:path'
import { messageOf } from '@/common/error'
import { browserEvents, sendToBrowser } from './browser'
import { profileDir } from './browserSetup'
import { showMessageBox } from './dialogs'
import { xdgConfigDir } from './paths'
import { runPowershell } from './powershell'
import { keepOpenWhile } from './windows'

/** Where downloads wait, under names of the browser's own, until they are complete. */
const waitingDir = () => join(profileDir(), 'downloads')

/** The user's download folder, which may have been moved or have a name in the user's language. */
async function downloadsDir(): Promise<string> {
  const usual = join(homedir(), 'Downloads')
  if (process.platform === 'win32') {
    const folder = `(New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path`
    // Some virus scanners stop PowerShell.
    return (await runPowershell(folder, null, { timeout: 15_000 }).catch(() => '')) || usual
  }
  const folders = await readFile(join(xdgConfigDir(), 'user-dirs.dirs'), 'utf8').catch(() => '')
  const [, folder] = /^XDG_DOWNLOAD_DIR="(.+)"/m.exec(folders) ?? []
  return folder?.replace('$HOME', homedir()) ?? usual
}

/** Copies under the given name, or under the first numbered one that is still free. */
async function copyNumbered(source: string, folder: string, fileName: string): Promise<void> {
  const { name, ext } = parse(fileName)
  for (let number = 0; ; number += 1) {
    const target = join(folder, number ? `${name} (${number})${ext}` : fileName)
    try {
      return await copyFile(source, target, constants.COPYFILE_EXCL)
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error
    }
  }
}

async function deliver(id: string, fileName: string, state: string): Promise<void> {
  const source = join(waitingDir(), id)
  try {
    if (state !== 'completed') throw new Error('磁盘已满或文件夹不可写')
    const folder = await downloadsDir()
    await mkdir(folder, { recursive: true })
    await copyNumbered(source, folder, basename(fileName))
  } catch (error) {
    const message = `“${fileName}”未能保存：${messageOf(error)}`
    await showMessageBox({ type: 'error', title: '保存文件失败', message })
  } finally {
    await rm(source, { force: true })
  }
}

/** Lets a page's downloads land in the user's download folder without a question. */
export function acceptDownloads(): void {
  const names = new Map<string, string>()
  browserEvents.on('started', () => {
    sendToBrowser('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: waitingDir(),
      eventsEnabled: true,
    }).catch((error) => console.error('无法接收下载:', error))
  })
  browserEvents.on('downloadStarted', ({ guid, suggestedFilename }) => {
    names.set(guid, suggestedFilename)
  })
  browserEvents.on('downloadProgress', ({ guid, state }) => {
    const name = names.get(guid)
    if (state === 'inProgress' || name === undefined) return
    names.delete(guid)
    keepOpenWhile(deliver(guid, name, state)).catch((error) =>
      console.error('保存文件失败:', error),
    )
  })
}
