import { init } from '@/host/db'
import { backupHandlers } from '@/host/ipc/backup'

/** Restores the backup that it is given. */
init()
console.log(await backupHandlers['backup:restore'](process.argv[2]))
process.exit()
