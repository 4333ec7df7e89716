/*
 * Loads and saves the retention choice, counts the log rows it would expire, and deletes them on
 * request. A change of stored starts the count, so the first one runs once the settings have
 * arrived. The clean-up works out its own cut-off and count instead of trusting the figures on
 * display.
 */
import { ElMessage } from 'element-plus'
import { watch } from 'vue'
import { refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbRun } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { useLoad } from '@/ui/core/loading'
import { KEEP_FOREVER, logKeys } from '@/ui/lib/settings/keys'
import {
  countLogsBefore,
  deleteLogsBefore,
  logCutOff,
  readLogStats,
} from '@/ui/lib/settings/logRetention'
import { useAttempt } from '@/ui/pages/settings/attempt'
import { useSettingsForm } from '@/ui/pages/settings/useForm'

/** How long the operation log is kept. Counts and clean-up go by the choice on screen, saved or not. */
export function useLogRetention() {
  const { form, stored, save } = useSettingsForm(logKeys)

  const { data: stats, load: refreshLogStats } = useLoad(
    '刷新日志统计失败：',
    () => readLogStats(dbQuery, form.log_retention_days),
    { total: 0, expired: 0, earliest: '-' },
  )
  watch(stored, refreshLogStats)

  async function saveLogRetention() {
    if (await save('日志保留期限设置已保存', '保存日志设置失败：')) await refreshLogStats()
  }

  const cleaning = useAttempt('清理过期日志失败：', async () => {
    if (form.log_retention_days === KEEP_FOREVER) return refuse('当前设置为永久保存，无需清理')
    // Taken once, before the question, so that counting and deleting share one limit. A row that
    // passes the age while the dialog is open stays.
    const cutOff = logCutOff(form.log_retention_days)
    // The count on the button may be that of another choice.
    const expired = await countLogsBefore(dbQuery, cutOff)
    if (!expired) return ElMessage.info('没有过期日志需要清理')
    const question = `确认清理 ${expired} 条过期日志吗？此操作不可恢复！`
    if (!(await confirmAction(question, { title: '确认清理', confirm: '确认', danger: true })))
      return
    // The figures are refreshed even when deleting fails; the error then goes on to useAttempt and
    // the success notice is skipped.
    await deleteLogsBefore(dbRun, cutOff).finally(refreshLogStats)
    succeed(`成功清理 ${expired} 条过期日志`)
  })

  return { form, stats, refreshLogStats, saveLogRetention, cleaning }
}
