import { homedir } from 'node:os'
import { join } from 'node:path'

const folder = 'mensaro-management-system'

export const xdgConfigDir = () => process.env.XDG_CONFIG_HOME || join(homedir(), '.config')

/** The system's folder for a user's application data. */
function appDataDir() {
  switch (process.platform) {
    case 'win32':
      return process.env.APPDATA || join(homedir(), 'AppData', 'Roaming')
    case 'darwin':
      return join(homedir(), 'Library', 'Application Support')
    default:
      return xdgConfigDir()
  }
}

/** The per-user data folder of this store: database, backups, pictures, `app.log`. */
export const userDataDir = () => process.env.MENSARO_DATA_DIR || join(appDataDir(), folder)
