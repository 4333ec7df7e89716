import { existsSync, rmSync, statSync, utimesSync } from 'node:fs'
import { copyFile } from 'node:fs/promises'
import { basename } from 'node:path'
import { megabytes } from '@/common/fileSize'
import { formatSlashDateTime } from '@/common/time'
import { backup, dump, getDb, getDbPath } from '@/host/db'
import { copyDatabase } from '@/host/db/snapshot'
import { isPathSafe } from '@/host/utils/pathGuard'
import { writeWhole } from '@/host/utils/writeWhole'
import { showOpenDialog, showSaveDialog } from '@/shell/dialogs'
import { endFailure } from './failure'
import { getBackupDir, getSystemInfo, listBackups, newBackupPath } from './files'
import { check, checkInBackupDir, isReadable, isWritable, step } from './refusal'

const sizeOf = (path: string) => statSync(path).size

const fileFacts = (path: string) => ({
  filePath: path,
  fileName: basename(path),
  fileSize: megabytes(sizeOf(path)),
})

const formatLabels = { db: '快速备份', sql: '标准备份' }

function formatOf(path: string) {
  const format = path.endsWith('.sql') ? 'sql' : 'db'
  return { format, formatLabel: formatLabels[format] } as const
}

const checkBackupDir = () =>
  check(
    isWritable(getBackupDir()),
    'BACKUP_DIR_NOT_WRITABLE',
    '备份目录无法写入，请检查磁盘空间和权限',
  )

function describeNew(path: string, info: ReturnType<typeof getSystemInfo>) {
  check(existsSync(path), 'BACKUP_FILE_NOT_CREATED', '备份文件创建失败，请重试')
  return {
    fileName: basename(path),
    filePath: path,
    size: megabytes(sizeOf(path)),
    time: new Date().toISOString(),
    ...info,
  }
}

export async function create() {
  const source = getDbPath()
  check(existsSync(source), 'DB_NOT_FOUND', '数据库文件不存在，无法备份')
  check(isReadable(source), 'DB_NOT_READABLE', '数据库文件无法读取，请检查文件权限')
  checkBackupDir()
  const info = getSystemInfo()
  const destination = newBackupPath(info, '.db')
  await step('COPY_FAILED', '备份失败: {reason}', () => backup(destination), {
    source,
    destination,
  })
  endFailure()
  return { message: '备份成功', data: describeNew(destination, info) }
}

export async function createSql() {
  check(Boolean(getDb()), 'DB_NOT_CONNECTED', '数据库未连接')
  checkBackupDir()
  const info = getSystemInfo()
  const path = newBackupPath(info, '.sql')
  await dump(path, [
    'Lumeno餐饮管理系统数据库备份',
    `店铺名称: ${info.storeName}`,
    `系统版本: ${info.version}`,
    `备份时间: ${formatSlashDateTime(new Date())}`,
    '备份格式: SQL 标准格式',
  ])
  endFailure()
  return { message: '标准备份成功', data: { ...describeNew(path, info), format: 'sql' as const } }
}

export const list = () =>
  listBackups().map(({ fileName, filePath, size, modified }) => ({
    fileName,
    filePath,
    size: megabytes(size),
    time: modified.toISOString(),
    timeStr: formatSlashDateTime(modified),
    ...formatOf(fileName),
  }))

/** A snapshot under a name that the page chose. */
export async function createAt(path: string): Promise<void> {
  if (!isPathSafe(path, getBackupDir())) throw new Error('无效的备份文件路径')
  await backup(path)
}

export function remove(path: string) {
  check(existsSync(path), 'FILE_NOT_FOUND', '备份文件不存在')
  checkInBackupDir(path, '只能删除备份目录下的文件')
  const { fileName, fileSize } = fileFacts(path)
  rmSync(path)
  check(!existsSync(path), 'DELETE_VERIFY_FAILED', '文件删除失败，文件可能正在使用中')
  return { message: '删除成功', data: { fileName, fileSize } }
}

/** Copies a whole backup, out of the backup folder or into it. */
async function copyWhole(
  source: string,
  destination: string,
  direction: { code: 'EXPORT' | 'IMPORT'; name: string },
) {
  // The last sales of a till that died lie beside its file, in a log that only SQLite can read.
  const hasLog = existsSync(`${source}-wal`)
  const copy = () =>
    writeWhole(destination, (unfinished) => (hasLog ? copyDatabase : copyFile)(source, unfinished))
  await step('COPY_FAILED', '文件复制失败: {reason}', copy, { source, destination })
  check(
    existsSync(destination),
    `${direction.code}_FILE_NOT_CREATED`,
    `${direction.name}文件创建失败`,
  )
  const complete = hasLog || sizeOf(destination) === sizeOf(source)
  if (!complete) rmSync(destination)
  check(complete, `${direction.code}_INCOMPLETE`, `${direction.name}文件不完整，已自动删除`)
}

export async function exportBackup(path: string) {
  checkInBackupDir(path)
  check(existsSync(path), 'SOURCE_FILE_NOT_FOUND', '备份文件不存在')
  check(isReadable(path), 'SOURCE_FILE_NOT_READABLE', '备份文件无法读取')
  const { filePath } = await showSaveDialog({
    title: '导出备份文件',
    defaultPath: basename(path),
    filters: [
      { name: 'Database Files', extensions: ['db'] },
      { name: 'All Files', extensions: ['*'] },
    ],
  })
  check(Boolean(filePath), 'CANCELLED', '已取消')
  await copyWhole(path, filePath, { code: 'EXPORT', name: '导出' })
  return { message: '导出成功', data: fileFacts(filePath) }
}

/** Most file systems take names of 255 bytes, and a file that is being written has a longer one. */
const LONGEST_NAME = 240

/** Ends with the old name, or with as much of it as fits: it grows with every import of an import. */
function importPath(source: string): string {
  const path = newBackupPath(getSystemInfo(), '_', '导入')
  const room = LONGEST_NAME - Buffer.byteLength(basename(path))
  const end = Buffer.from(basename(source)).subarray(-room).toString()
  return path + end.replace(/^\uFFFD+/, '')
}

export async function importBackup() {
  const {
    filePaths: [source = ''],
  } = await showOpenDialog({
    title: '选择备份文件',
    defaultPath: getBackupDir(),
    filters: [
      { name: '所有备份文件', extensions: ['db', 'sql'] },
      { name: '快速备份 (DB)', extensions: ['db'] },
      { name: '标准备份 (SQL)', extensions: ['sql'] },
      { name: 'All Files', extensions: ['*'] },
    ],
  })
  check(source !== '', 'CANCELLED', '已取消')
  check(existsSync(source), 'FILE_NOT_FOUND', '所选文件不存在')
  check(isReadable(source), 'FILE_NOT_READABLE', '文件无法读取，请检查文件权限')
  check(sizeOf(source) > 0, 'FILE_EMPTY', '文件为空，无法导入')
  const destination = importPath(source)
  await copyWhole(source, destination, { code: 'IMPORT', name: '导入' })
  // On Windows the copy has kept its source's time, and would be listed among the old ones.
  const now = new Date()
  utimesSync(destination, now, now)
  return { message: '导入成功', data: { ...fileFacts(destination), ...formatOf(source) } }
}

export function databaseInfo() {
  const path = getDbPath()
  check(existsSync(path), 'DB_NOT_FOUND', '数据库文件不存在')
  const { size, mtime } = statSync(path)
  return {
    data: {
      path,
      size: megabytes(size),
      modified: mtime.toISOString(),
      modifiedStr: formatSlashDateTime(mtime),
      ...getSystemInfo(),
    },
  }
}
