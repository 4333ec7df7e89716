import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { hasDisplay } from './hasDisplay'
import { userDataDir } from './paths'

/** The browser's sandbox refuses to run as the system's administrator. */
export const sandboxArguments = process.getuid?.() === 0 ? ['--no-sandbox'] : []

export const profileDir = () => join(userDataDir(), 'browser')

/**
 * In one list, since the browser heeds only the last one. A swipe must not leave the page, and on
 * Windows a window that waits outside the screen must not count as covered: it would not be drawn.
 */
const disabledFeatures = [
  'CalculateNativeWinOcclusion',
  'GlobalMediaControls',
  'OverscrollHistoryNavigation',
].join()

/** The program's common arguments; a window's secret must never stand among them. */
export function browserArguments(pagesPort: number): string[] {
  const debuggingPort = process.env.MENSARO_DEVTOOLS_PORT
  return [
    `--user-data-dir=${profileDir()}`,
    `--host-resolver-rules=MAP mensaro.localhost:80 127.0.0.1:${pagesPort}`,
    '--lang=zh-CN',
    // Windows start where nobody sees them, and are shown once their page has something to show.
    '--window-position=-10000,-10000',
    // A window manager that keeps every window on the screen finds next to nothing to keep.
    hasDisplay() ? '--window-size=1,1' : '--headless',
    // In a Wayland session it would choose Wayland, where no window can be placed.
    ...(process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
    // The host hears every console line with its place; without this, the page's first one has all its
    // scripts parsed again.
    '--js-flags=--no-enable-lazy-source-positions',
    '--disable-pinch',
    '--autoplay-policy=no-user-gesture-required',
    '--disable-background-timer-throttling',
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--no-first-run',
    '--no-default-browser-check',
    '--hide-crash-restore-bubble',
    '--disable-background-networking',
    '--disable-component-update',
    '--disable-extensions',
    '--disable-sync',
    `--disable-features=${disabledFeatures}`,
    '--password-store=basic',
    '--test-type',
    ...(debuggingPort ? [`--remote-debugging-port=${debuggingPort}`] : []),
    ...sandboxArguments,
  ]
}

/** The browser must offer nothing of its own: to keep passwords and addresses, or to translate. */
export function prepareProfile(): void {
  const folder = join(profileDir(), 'Default')
  mkdirSync(folder, { recursive: true })
  const preferences = {
    credentials_enable_service: false,
    profile: { password_manager_enabled: false },
    autofill: { profile_enabled: false, credit_card_enabled: false },
    translate: { enabled: false },
  }
  try {
    writeFileSync(join(folder, 'Preferences'), JSON.stringify(preferences), { flag: 'wx' })
  } catch {
    // The profile has its preferences since its first start.
  }
}
