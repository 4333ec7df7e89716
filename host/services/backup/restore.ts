import {
  closeSync,
  createReadStream,
  existsSync,
  openSync,
  readSync,
  rmSync,
  statSync,
} from 'node:fs'
import { basename } from 'node:path'
import { messageOf } from '@/common/error'
import { megabytes } from '@/common/fileSize'
import { getDb, getDbPath } from '@/host/db'
import { isDamage } from '@/host/db/connection'
import {
  adjustDraft,
  buildDraft,
  closeStore,
  installDraft,
  makeSafetyCopy,
  removeDraft,
  resumeStore,
  type BackupFormat,
} from '@/host/db/restore'
import { prepareForSync, readIdCounters } from '@/host/services/sync/idCounters'
import { getSystemInfo, newBackupPath } from './files'
import { check, checkInBackupDir, isReadable, isWritable, refusalFor, step } from './refusal'

function checkBackup(path: string): void {
  checkInBackupDir(path)
  check(existsSync(path), 'BACKUP_FILE_NOT_FOUND', '备份文件不存在，请检查文件路径')
  check(isReadable(path), 'BACKUP_FILE_NOT_READABLE', '备份文件无法读取，请检查文件权限')
}

const checkContent = (hasContent: boolean) =>
  check(hasContent, 'BACKUP_FILE_EMPTY', '备份文件为空，无法恢复')

function isValidSqliteFile(path: string): boolean {
  const start = Buffer.alloc(16)
  try {
    const file = openSync(path, 'r')
    try {
      readSync(file, start)
    } finally {
      closeSync(file)
    }
  } catch {
    return false
  }
  return start.toString('latin1') === 'SQLite format 3\0'
}

async function hasText(path: string): Promise<boolean> {
  for await (const text of createReadStream(path, 'utf8')) if (/\S/.test(text)) return true
  return false
}

async function copyStoreAside() {
  const autoBackupPath = newBackupPath(getSystemInfo(), '.db', '恢复前备份')
  await step(
    'PRE_RESTORE_BACKUP_FAILED',
    '恢复前备份失败: {reason}。为保证数据安全，恢复操作已取消',
    () => makeSafetyCopy(autoBackupPath),
    { destination: autoBackupPath },
  )
  return { autoBackupPath, autoBackupName: basename(autoBackupPath) }
}

type Wording = readonly [code: string, message: string]

const notWritable: Wording = [
  'CURRENT_DB_NOT_WRITABLE',
  '当前数据库无法写入，请关闭所有使用数据库的窗口后重试',
]
const notRestored: Wording = [
  'RESTORE_FAILED_ROLLBACK_SUCCESS',
  '数据恢复失败: {reason}。已自动回滚到恢复前状态',
]
const corrupt: Wording = [
  'RESTORE_CORRUPT_ROLLBACK_SUCCESS',
  '备份文件内容损坏（完整性校验未通过），已自动回滚到恢复前状态',
]
const notReplaced: Wording = ['DELETE_DB_FAILED', '删除现有数据库失败: {reason}']
const notLoaded: Wording = [
  'SQL_EXEC_FAILED',
  'SQL执行或结构追平失败: {reason}。已自动回滚到恢复前状态',
]

/** The two formats fail at the same places, in different words. */
const wordings = {
  db: { closing: notWritable, building: notRestored, damaged: corrupt, installing: notRestored },
  sql: { closing: notReplaced, building: notLoaded, damaged: notLoaded, installing: notReplaced },
}

let replacing = false

/**
 * Puts a backup in the store's place, or leaves the store as it is. Sales go on until the new store
 * is complete, so that a file that is none costs nothing.
 */
async function replaceStore(source: string, format: BackupFormat) {
  const { closing, building, damaged, installing } = wordings[format]
  const refuseDraft = (error: unknown) => {
    const details = format === 'sql' ? { sqlError: messageOf(error) } : { source }
    throw refusalFor(error, ...(isDamage(error) ? damaged : building), details)
  }
  check(
    !replacing,
    'PRE_RESTORE_BACKUP_FAILED',
    '恢复前备份失败: 正在恢复其他备份。为保证数据安全，恢复操作已取消',
  )
  replacing = true
  let safetyCopy: Awaited<ReturnType<typeof copyStoreAside>> | undefined
  try {
    await buildDraft(source, format).catch(refuseDraft)
    if (existsSync(getDbPath())) safetyCopy = await copyStoreAside()
    // A store whose file is gone has nothing to tell.
    await adjustDraft((draft) =>
      prepareForSync(draft, safetyCopy && readIdCounters(getDb())),
    ).catch(refuseDraft)
    await step(...closing, closeStore)
    await step(...installing, installDraft, { source })
  } catch (error) {
    if (resumeStore() && safetyCopy) rmSync(safetyCopy.autoBackupPath, { force: true })
    throw error
  } finally {
    replacing = false
    await removeDraft().catch(console.warn)
  }
  return { restoredFrom: basename(source), ...safetyCopy }
}

export async function restore(path: string) {
  checkBackup(path)
  const { size } = statSync(path)
  checkContent(size > 0)
  check(
    isValidSqliteFile(path),
    'BACKUP_NOT_SQLITE',
    '所选文件不是有效的 SQLite 数据库，恢复已取消',
  )
  check(existsSync(getDbPath()), 'CURRENT_DB_NOT_FOUND', '当前数据库文件不存在')
  check(isWritable(getDbPath()), ...notWritable)
  return {
    message: '数据恢复成功，请重启应用使更改生效',
    data: { ...(await replaceStore(path, 'db')), restoredSize: megabytes(size) },
  }
}

export async function restoreSql(path: string) {
  checkBackup(path)
  checkContent(await hasText(path))
  return {
    message: '数据恢复成功，数据库结构已自动追平到当前版本，请重启应用使更改生效',
    data: await replaceStore(path, 'sql'),
  }
}
