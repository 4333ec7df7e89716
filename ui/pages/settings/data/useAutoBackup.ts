/*
 * Loads the timed-backup settings and the file statistics as soon as it is set up, then saves the
 * form and runs the clean-up. The form holds what is on screen, while stored holds what the host
 * last confirmed and serves as the way back after a failed save. Statistics are read again after a
 * successful save or clean-up.
 */
import { ElMessage } from 'element-plus'
import { defaultAutoBackup } from '@/common/autoBackupConfig'
import { succeed } from '@/ui/core/actions'
import { confirmAction } from '@/ui/core/dialogs'
import { granted } from '@/ui/core/granted'
import { useLoad } from '@/ui/core/loading'
import { attempt, failWith, useAttempt } from '@/ui/pages/settings/attempt'
import { useStoredForm } from '@/ui/pages/settings/useForm'

/**
 * Stands in until the first statistics arrive, and gives readStats its shape.
 */
const noFiles = {
  totalCount: 0,
  totalSize: '0',
  dailyCount: 0,
  weeklyCount: 0,
  manualCount: 0,
  latest: '',
}

/** The host's timed backups, and the backup files of every kind. */
export function useAutoBackup() {
  const { autoBackup } = window.mensaro

  const { form, stored, load, maySave } = useStoredForm(
    '加载自动备份配置失败：',
    async () => (await autoBackup.getConfig()).data,
    { ...defaultAutoBackup },
  )

  async function readStats(): Promise<typeof noFiles> {
    const { data } = granted(await autoBackup.getStats())
    // With no backup file there is no latestBackup, and latest becomes empty text.
    return { ...data, latest: data.latestBackup?.time ?? '' }
  }

  const { data: stats, load: loadBackupStats } = useLoad('加载备份统计失败：', readStats, noFiles)
  void load()
  void loadBackupStats()

  /** Every change is saved at once, so one that was not saved is taken back. */
  async function saveAutoBackupConfig() {
    // The non-null reads of stored below rely on this check having passed.
    if (!maySave()) return
    // A field left empty takes its stored value: null days with 30 stored are sent as 30. Zero and
    // false are not null and go out as typed.
    for (const [field, value] of Object.entries(stored.value!)) {
      if (form[field as keyof typeof form] == null) Object.assign(form, { [field]: value })
    }
    const saved = await attempt('保存自动备份配置失败：', async () => {
      const reply = await autoBackup.updateConfig({ ...form })
      if (!reply.success) return failWith(reply, '保存失败')
      // The host's answer becomes the new way back, not the form that was sent.
      Object.assign(stored.value!, reply.config)
      return succeed('自动备份设置已保存')
    })
    if (saved) await loadBackupStats()
    else Object.assign(form, stored.value)
  }

  const cleaning = useAttempt('清理备份失败：', async () => {
    const question = [
      '确定要清理过期备份吗？',
      `将删除超过 ${form.retentionDays} 天的自动备份，以及超过 ${form.maxBackups} 个的最旧备份。`,
      '手动备份不会被删除。',
    ].join('\n\n')
    if (!(await confirmAction(question, { title: '确认清理' }))) return
    const reply = await autoBackup.cleanup()
    if (!reply.success) return failWith(reply, '清理失败')
    const { deletedCount, deletedSize } = reply
    // Finding nothing to delete is no failure, so it gets a neutral notice.
    if (deletedCount) succeed(`清理完成: 删除 ${deletedCount} 个备份，释放 ${deletedSize}MB`)
    else ElMessage.info('没有需要清理的备份')
    await loadBackupStats()
  })

  return { form, stats, loadBackupStats, saveAutoBackupConfig, cleaning }
}
