/*
 * Joins the sync settings form to the host's sync engine. reload fetches status, failures and logs
 * together and the slower counts by themselves; it runs at the start, when the host reports the
 * end or failure of a sync, and after enabling or syncing by hand. The status is merged with the
 * form, so that a reload doesn't wipe out what is being typed. Errors thrown by enabling, stopping
 * or syncing become messages through useAttempt.
 */
import { computed, ref, shallowRef } from 'vue'
import type { Events } from '@/host/bridge/events'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { confirmAction } from '@/ui/core/dialogs'
import { useHostEvent } from '@/ui/core/events'
import { useLoad } from '@/ui/core/loading'
import { setDeviceNo } from '@/ui/core/orderNo'
import { failWith, useAttempt } from '@/ui/pages/settings/attempt'
import { useStoredForm } from '@/ui/pages/settings/useForm'
import { directionLabel, waitingRowsText } from './syncWords'

const unknown = {
  enabled: false,
  isRunning: false,
  lastSyncTime: '',
  pendingCount: 0,
  deviceNo: null as number | null,
  serverUrl: '',
  storeId: '',
  deviceId: '',
  deviceName: '',
  conflictStrategy: 'SERVER_WINS',
}

/** The front end of the host's sync engine, which keeps every value. */
export function useCloudSync() {
  const { sync } = window.mensaro

  async function readStatus(): Promise<typeof unknown> {
    const status = await sync.getStatus()
    // Each reading of the status also passes the device number on to the order numbers.
    setDeviceNo(status.deviceNo)
    const conflictStrategy = await sync.getConflictStrategy()
    // While sync runs the host's values win. They also do on the first load, when nothing has been
    // typed yet.
    if (status.isRunning || !stored.value) return { ...status, conflictStrategy }
    // While sync is off, somebody may be typing the connection.
    const { serverUrl, storeId, deviceName } = form
    return { ...status, serverUrl, storeId, deviceName, conflictStrategy: form.conflictStrategy }
  }

  const { form, stored, load, maySave } = useStoredForm('获取同步状态失败：', readStatus, {
    ...unknown,
  })
  /** The host never hands it back. */
  const secretKey = ref('')

  // By itself, since counting takes seconds in a store that has never synchronised.
  const counts = useLoad<Record<string, number>>(
    '统计待上行数据失败：',
    () => sync.getDirtyCounts(),
    {},
  )
  const failures = useLoad('获取同步失败明细失败：', () => sync.getLastFailures(), [])
  const logs = useLoad('获取同步日志失败：', () => sync.getSyncLogs(20), [])

  async function reload() {
    await Promise.all([load(), failures.load(), logs.load()])
    void counts.load()
  }
  void reload()

  const progress = shallowRef<Events['sync:progress']>()
  useHostEvent('sync:progress', (event) => {
    progress.value = event
    if (event.stage === 'done') void reload()
  })
  // A failed run never reaches the done stage, so the progress is cleared here.
  useHostEvent('sync:failed', ({ direction, message }) => {
    progress.value = undefined
    refuse(`同步失败（${directionLabel(direction)}）: ${message}`)
    void reload()
  })

  const enabling = useAttempt('连接失败: ', async () => {
    if (!maySave()) return
    const { serverUrl, storeId, deviceName, conflictStrategy } = form
    // The key has to be typed each time sync is enabled, as the form never gets it from the host.
    if (!serverUrl || !storeId || !secretKey.value)
      return refuse('请填写完整的服务端地址、门店ID和同步密钥')
    await sync.saveConfig({ serverUrl, storeId, secretKey: secretKey.value, deviceName })
    await sync.setConflictStrategy(conflictStrategy)
    // Connection and strategy are saved first, so that the engine starts with them. If it refuses,
    // they stay saved and the key stays in its field for another try.
    const reply = await sync.enable()
    if (!reply.success) return failWith(reply, '启用失败')
    secretKey.value = ''
    succeed('云端同步已启用')
    await reload()
  })

  const stopping = useAttempt('操作失败: ', async () => {
    await sync.disable()
    // Only the two flags change, so the connection stays in the form.
    form.enabled = form.isRunning = false
    succeed('已停止云端同步')
  })

  const syncing = useAttempt('同步失败: ', async () => {
    const push = await sync.push()
    // The pull runs even when the push was refused, and both refusals end up in one message.
    const pull = await sync.pull()
    await reload()
    if (pull.success && push.success) {
      const done = `同步完成。拉取: ${pull.appliedCount} 条，推送: ${push.successCount ?? 0} 条`
      // reload has just fetched the failures anew. Both directions can succeed as a whole while
      // single rows failed, and then the counts come with a warning.
      if (failures.data.value.length) refuse(`${done}；另有失败/冲突，请查看明细`)
      else succeed(done)
    } else {
      const steps = [
        !pull.success && `拉取失败: ${pull.message}`,
        !push.success && `推送失败: ${push.message}`,
      ]
      refuse(steps.filter(Boolean).join('; '))
    }
  })

  async function closeNote(note: string) {
    if (!(await confirmAction('确认已核对并处理？关闭后不再提示'))) return
    const reply = await sync.closeNote(note)
    if (!reply.success) fail('操作失败：', reply.message)
    // The list is read again after a refusal too, since the note may have changed on the host.
    await failures.load()
  }

  return {
    form,
    isOn: computed(() => form.enabled && form.isRunning),
    /** A key stays with its PC, so that a store restored on another one cannot start by itself. */
    lacksKey: computed(() => form.enabled && !form.isRunning),
    secretKey,
    waitingRows: computed(() => waitingRowsText(counts.data.value)),
    failures: failures.data,
    logs: logs.data,
    closeNote,
    progress,
    enabling,
    stopping,
    syncing,
  }
}
