import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onPath } from './onPath.js'

// Plain JavaScript, because the set-up asks for the browser before anything is built.

/** @returns {string[]} */
function installPaths() {
  const { ProgramFiles, LOCALAPPDATA, 'ProgramFiles(x86)': programFiles86 } = process.env
  if (process.platform === 'win32')
    return ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe']
      .map((program) =>
        [ProgramFiles, programFiles86, LOCALAPPDATA].map((root) => root && join(root, program)),
      )
      .flat()
      .filter((path) => path !== undefined)
  return ['Google Chrome', 'Microsoft Edge', 'Chromium'].flatMap((name) =>
    ['/', homedir()].map((root) => join(root, `Applications/${name}.app/Contents/MacOS/${name}`)),
  )
}

/**
 * The program of the installed Chromium-family browser, if there is one.
 * @returns {string | undefined}
 */
export const findBrowser = () =>
  process.platform === 'win32' || process.platform === 'darwin'
    ? installPaths().find((path) => existsSync(path))
    : (onPath('chromium') ??
      onPath('chromium-browser') ??
      onPath('google-chrome') ??
      onPath('microsoft-edge'))
