import { messageOf } from '@/common/error'
import { getBackupStats, getConfig, triggerBackup, updateConfig } from '@/host/autoBackup'
import { getDb } from '@/host/db'
import {
  create,
  createSql,
  databaseInfo,
  exportBackup,
  importBackup,
  list,
  remove,
} from '@/host/services/backup/backups'
import { getFailure } from '@/host/services/backup/failure'
import { Refusal } from '@/host/services/backup/refusal'
import { restore, restoreSql } from '@/host/services/backup/restore'
import { cleanUpByItself } from '@/host/services/backup/retention'
import { customerScreenManager } from '@/host/windows/customerScreen'

interface CodedFailure {
  success: false
  message: string
  error: string
  details?: Record<string, unknown>
  data?: undefined
}

/** The reply of a request: what `work` tells, or why it failed. */
async function answerWithCode<T extends object>(
  action: string,
  work: () => T | Promise<T>,
  logged = action,
): Promise<({ success: true } & T) | CodedFailure> {
  try {
    return { success: true, ...(await work()) }
  } catch (error) {
    if (error instanceof Refusal) {
      const { code, message, details } = error
      return { success: false, message, error: code, details }
    }
    console.error(`${logged}失败:`, error)
    const { name, code, stack } = error as NodeJS.ErrnoException
    return {
      success: false,
      message: `${action}失败: ${messageOf(error)}`,
      error: 'UNKNOWN_ERROR',
      details: { errorName: name, errorCode: code, errorStack: stack },
    }
  }
}

/** The guests' display would keep an application going whose store is closed. */
async function answerRestore<T extends object>(restoreStore: () => Promise<T>, logged?: string) {
  const reply = await answerWithCode('恢复', restoreStore, logged)
  if (!getDb().open) await customerScreenManager.closeWindow()
  return reply
}

/** The operation's own reply, or what it failed of. */
async function answerWithText<T>(label: string, work: () => T) {
  try {
    return await work()
  } catch (error) {
    console.error(label, error)
    return { success: false as const, error: messageOf(error), data: undefined }
  }
}

function answerList() {
  try {
    return { success: true as const, data: list() }
  } catch (error) {
    console.error('获取备份列表失败:', error)
    return { success: false as const, message: `获取备份列表失败: ${messageOf(error)}`, data: [] }
  }
}

export const backupHandlers = {
  'backup:create': () => answerWithCode('备份', create),
  'backup:createSql': () => answerWithCode('标准备份', createSql),
  'backup:list': answerList,
  'backup:restore': (path: string) => answerRestore(() => restore(path)),
  'backup:restoreSql': (path: string) => answerRestore(() => restoreSql(path), 'SQL恢复'),
  'backup:delete': (path: string) => answerWithCode('删除', () => remove(path)),
  'backup:export': (path: string) => answerWithCode('导出', () => exportBackup(path)),
  'backup:import': () => answerWithCode('导入', importBackup),
  'backup:db-info': () => answerWithCode('获取数据库信息', databaseInfo),

  'autoBackup:getConfig': () => ({ success: true as const, data: getConfig() }),
  'autoBackup:updateConfig': (config: Parameters<typeof updateConfig>[1]) =>
    answerWithText('更新自动备份配置失败:', () => updateConfig(getDb(), config)),
  'autoBackup:getFailure': getFailure,
  'autoBackup:getStats': getBackupStats,
  'autoBackup:trigger': (type?: string) =>
    answerWithText('手动备份失败:', () => triggerBackup(getDb(), type)),
  'autoBackup:cleanup': cleanUpByItself,
}
