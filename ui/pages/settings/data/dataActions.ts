import { ElLoading, ElMessageBox } from 'element-plus'
import { formatSlashDateTime } from '@/common/time'
import { fail, succeed } from '@/ui/core/actions'
import { dbGet, dbQuery, dbRun, dbTransaction } from '@/ui/core/database'
import { confirmAction, showNotice } from '@/ui/core/dialogs'
import { addLog } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { verifyOwnerPassword } from '@/ui/core/staff/signIn'
import { savedCartKey } from '@/ui/lib/cart/savedCart'
import { planClearing } from '@/ui/lib/settings/clearData'
import { backupKeys } from '@/ui/lib/settings/keys'
import { attempt, failWith } from '@/ui/pages/settings/attempt'
import { writeSettings } from '@/ui/pages/settings/useForm'

const askPassword = () =>
  ElMessageBox.prompt('此操作需要验证老板密码，请输入老板账号密码', '安全验证', {
    confirmButtonText: '确定',
    cancelButtonText: '取消',
    inputType: 'password',
    inputPlaceholder: '请输入老板密码',
    inputValidator: (text) => !!text || '密码不能为空',
  }).then(
    ({ value }) => value,
    () => undefined,
  )

async function confirmAsOwner(): Promise<boolean> {
  const typed = await askPassword()
  if (!typed) return false
  return attempt('验证密码失败：', async () => {
    const { success, message } = await verifyOwnerPassword(typed)
    return success || fail('', message)
  })
}

const mayReplaceData = async () => (await checkPermission('manage_backup')) && confirmAsOwner()

/** Takes neither finger nor key meanwhile: a sale begun now would be lost. */
async function blockingPage<Result>(text: string, failure: string, work: () => Promise<Result>) {
  const app = document.getElementById('app')!
  const mask = ElLoading.service({ text })
  app.inert = true
  const result = await attempt(failure, work)
  app.inert = false
  mask.close()
  return result
}

/** Its member and its order are gone, and their ids may be given to others. */
const forgetSavedCart = () => localStorage.removeItem(savedCartKey)

export const backupKinds = {
  quick: { label: '快速备份', format: 'DB', create: 'create' },
  standard: { label: '标准备份', format: 'SQL', create: 'createSql' },
} as const

export type BackupKind = keyof typeof backupKinds

export async function createBackup(kind: BackupKind): Promise<boolean> {
  if (!(await checkPermission('manage_backup'))) return false
  const { label, create } = backupKinds[kind]
  const reply = await window.mensaro.backup[create]()
  if (!reply.success) return failWith(reply, `${label}失败`)
  succeed(`${label}成功：${reply.data.fileName}`)
  const last_backup_time = formatSlashDateTime(new Date())
  await writeSettings('记录备份时间失败：', backupKeys, { last_backup_time })
  return true
}

export const picturesNote =
  '备份不含图片：更换电脑时，请把原电脑的 images 文件夹（与 database 文件夹在一起）也复制到新电脑的相同位置'

/** Answers what the owner has to read when the store was replaced. */
async function importAndRestore(): Promise<string | false> {
  const { backup } = window.mensaro
  const copy = await backup.import()
  if (!copy.success) return copy.error !== 'CANCELLED' && failWith(copy, '导入失败')

  const isSql = copy.data.format === 'sql'
  const reply = await (isSql ? backup.restoreSql : backup.restore)(copy.data.filePath)
  if (!reply.success) {
    failWith(reply, '恢复失败')
    // It is as large as the store, and still lies where it was chosen.
    await backup.delete(copy.data.filePath)
    // The store is as it was, but may have been closed on the way.
    const probe = await dbGet('SELECT 1')
    return !probe.success && fail('', probe.error)
  }

  forgetSavedCart()
  const { data } = reply
  return [
    '数据库已成功恢复！',
    '',
    `恢复的备份: ${data.restoredFrom} ${isSql ? '（标准备份）' : '（快速备份）'}`,
    ...('restoredSize' in data ? [`文件大小: ${data.restoredSize} MB`] : []),
    '',
    '重要提示：请立即重启应用以使更改生效！',
    '恢复前的数据已自动备份到：',
    data.autoBackupName,
    '',
    '关闭本提示后应用会自动退出，请再次打开它。',
    picturesNote,
  ].join('\n')
}

export async function restoreBackup(): Promise<void> {
  if (!(await mayReplaceData())) return
  const outcome = await blockingPage(
    '正在恢复数据库，请勿关闭应用…',
    '恢复备份失败：',
    importAndRestore,
  )
  if (!outcome) return
  await showNotice(outcome, '恢复成功', '我知道了', 'success')
  await window.mensaro.quit()
}

async function backUpAndClear(): Promise<boolean> {
  const { sync } = window.mensaro
  const { enabled, storeId } = await sync.getStatus()
  // A recharge that has not gone up would be lost.
  const sent = enabled && (await sync.push())
  if (sent && !sent.success)
    return fail('数据未能先上传总部，已取消清空操作（停止云端同步后仍可清空）：', sent.message)
  const copy = await window.mensaro.backup.create()
  if (!copy.success) return fail('自动备份失败，已取消清空操作：', copy.message)

  const { tableCount, statements } = await planClearing(dbQuery, !!storeId)
  const reply = await dbTransaction(statements)
  if (!reply.success) return fail('清空数据失败：', reply.error || '事务回滚，数据未受影响')

  forgetSavedCart()
  window.mensaro.table.notifyChanged()
  // The chain's members went too. Without a watermark head office sends them again.
  await sync.saveConfig({ lastSyncTime: '' })
  await addLog({
    module: '数据管理',
    action: '清空数据',
    content: `清空全部业务数据（${tableCount} 张表），已自动创建备份`,
    type: 'delete',
  })
  // Until the file is written anew it keeps the deleted rows, and hands them to its next backups.
  const compacted = await dbRun('VACUUM')
  await dbRun('PRAGMA wal_checkpoint(PASSIVE)')
  // Until they are back, a guest who registered again would lose his balance everywhere.
  if (enabled) await sync.pull()
  if (compacted.success) return succeed('数据已清空，已自动创建备份')
  fail('数据已清空，但数据库文件未能压缩，旧数据仍留在文件中：', compacted.error)
  return true
}

export async function clearBusinessData(): Promise<boolean> {
  if (!(await mayReplaceData())) return false
  const question = '此操作将清空所有业务数据（不包括基础设置），是否继续？'
  // The Enter that confirmed the password must not confirm this too.
  if (!(await confirmAction(question, { title: '警告', danger: true, autofocus: false })))
    return false
  return blockingPage('正在备份并清空数据，请勿关闭应用…', '清空数据失败：', backUpAndClear)
}
