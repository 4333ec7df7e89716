import { statSync } from 'node:fs'
import { dirname } from 'node:path'
import { formatSlashDateTime } from '@/common/time'
import { getDbPath } from '@/host/db'
import { isDamage } from '@/host/db/connection'
import { userDataDir } from '@/shell/paths'
import { getBackupDir } from './files'
import { lastBackup } from './retention'

const sizeOf = (file: string) => statSync(file, { throwIfNoEntry: false })?.size

/** SQLite would begin an empty store in an emptied file, and delete the log with its last sales. */
export function refuseEmptiedStore(): void {
  const file = getDbPath()
  const size = sizeOf(file)
  // No start that was cut off leaves a log beside an empty file, or beside none.
  if (size || !(sizeOf(`${file}-wal`) || (size === 0 && lastBackup()))) return
  throw Object.assign(new Error('数据库文件是空的'), { code: 'SQLITE_NOTADB' })
}

function describeWayOut(): string {
  const backup = lastBackup()
  if (!backup)
    return `营业数据文件已损坏，无法打开，也没有找到备份。

请不要删除文件夹 ${dirname(getDbPath())}，其中的数据也许还能修复。
如需先营业：把它改名为 database-old，再打开本软件，就会从一家新的空店开始。`

  return `营业数据文件已损坏，无法打开，但可以用备份恢复。请先用手机拍下这些步骤：

1. 打开文件夹 ${userDataDir()}，把其中的文件夹 database 改名为 database-old（已有同名文件夹时另取名字），不要删除。
2. 再打开本软件。它会显示账号 admin 的初始密码，请用它登录，并按提示修改密码。
3. 进入“系统设置”→“高级设置”→“数据管理”，点击“恢复数据库”，输入刚才的新密码，选择最近的备份（${formatSlashDateTime(backup.modified)}）：
${backup.fileName}
所有备份都在文件夹 ${getBackupDir()} 中。如果这个备份无法恢复，请选更早的一个。
4. 恢复后软件会退出。再打开它，用原来的账号和密码登录。`
}

/** What the user is told of a start that failed. */
export const startFailure = (error: unknown): unknown =>
  isDamage(error) ? describeWayOut() : error
