/*
 * Keeps the payment relay's settings, its connection test and the state of its result socket. At
 * the start the stored form is loaded, an enabled relay is tested and the socket is connected a
 * second later. Saving writes the form, closes a socket that no longer fits, plans a new
 * connection and loads the form again. Socket errors go to the console, while those of testing and
 * saving are shown to the user.
 */
import { onScopeDispose, ref, shallowRef } from 'vue'
import { fail, succeed } from '@/ui/core/actions'
import { useHostEvent } from '@/ui/core/events'
import { granted } from '@/ui/core/granted'
import type { PaymentChannel } from '@/ui/core/paymentGateway'
import { addLog } from '@/ui/core/staff/operationLog'
import { failWith, useAttempt } from '@/ui/pages/settings/attempt'
import { useStoredForm } from '@/ui/pages/settings/useForm'
import type { Look } from './syncWords'

/** The relay's result socket. It is known to be open only once the host says so. */
function useResultSocket() {
  const gateway = window.mensaro.paymentGateway
  const connected = ref(false)
  const connecting = ref(false)
  let planned: ReturnType<typeof setTimeout> | undefined
  // Set when the scope ends. A connection still planned then returns at once instead of opening a
  // socket behind a closed panel.
  let gone = false

  async function logged(failure: string, work: () => Promise<unknown>) {
    // Errors end here, so callers can go on after it: connect, for one, resets connecting in any
    // case.
    await work().catch((error) => console.error(`[OnlinePayment] ${failure}:`, error))
  }

  const readStatus = () =>
    logged(
      '获取WebSocket状态失败',
      async () => (connected.value = (await gateway.wsStatus()).connected),
    )

  async function connect() {
    // The timer and a click may both get here; only one attempt runs at a time, and an open socket
    // is left alone.
    if (gone || connected.value || connecting.value) return
    connecting.value = true
    await logged('WebSocket连接失败', async () => granted(await gateway.wsConnect()))
    connecting.value = false
  }

  function connectAfter(delay: number) {
    // A newer plan replaces the older one, so saving within the first second doesn't connect
    // twice.
    clearTimeout(planned)
    planned = setTimeout(connect, delay)
  }

  const disconnect = () =>
    logged('断开WebSocket失败', async () => {
      // Cleared before the wait, or a planned connection could open the socket again during it.
      clearTimeout(planned)
      await gateway.wsDisconnect()
      connected.value = false
    })

  useHostEvent('ws-connected', () => {
    connected.value = true
    succeed('WebSocket已连接，将实时接收支付通知')
  })
  useHostEvent('ws-disconnected', () => (connected.value = false))
  // The panel goes when sync is stopped, which has just closed the socket.
  onScopeDispose(() => (gone = true))

  return { connected, connecting, readStatus, connect, connectAfter, disconnect }
}

/** The store's account at the payment relay. A stored secret comes as a mask, and goes back as one. */
export function useGateway() {
  const gateway = window.mensaro.paymentGateway
  const socket = useResultSocket()

  const formOf = (config: Awaited<ReturnType<typeof gateway.getConfig>>) => ({
    serverUrl: config?.serverUrl ?? '',
    merchantNo: config?.merchantNo ?? '',
    apiKey: config?.apiKey ?? '',
    apiSecret: config?.apiSecret ?? '',
    enabled: config?.enabled ?? false,
  })

  const { form, stored, load, maySave } = useStoredForm(
    '加载配置失败：',
    async () => formOf(await gateway.getConfig()),
    formOf(null),
  )

  const server = shallowRef<Look>({ label: '未连接', tone: 'info' })
  const channels = shallowRef<Record<PaymentChannel, boolean>>()

  const testing = useAttempt('连接失败: ', async () => {
    server.value = { label: '连接中...', tone: 'warning' }
    // Stays undefined when the host refuses or the call throws. The finally block then drops the
    // old channels and shows the failure, and the label can't be left at 连接中.
    let found: typeof channels.value
    try {
      const reply = await gateway.testConnection({ ...form })
      if (!reply.success) return failWith(reply, '连接失败')
      found = reply.channels
      succeed('连接成功')
    } finally {
      channels.value = found
      server.value = found
        ? { label: '已连接', tone: 'success' }
        : { label: '连接失败', tone: 'danger' }
    }
  })

  const saving = useAttempt('保存失败: ', async () => {
    if (!maySave()) return
    // A copy, because the form can still be edited during the calls below, which have to agree on
    // what was saved.
    const config = { ...form }
    const reply = await gateway.saveConfig(config)
    if (!reply.success) return fail('保存失败: ', reply.message)
    succeed('配置已保存')
    // Until load runs at the end, stored still holds the values from before this save, which the
    // log and the comparison need.
    const { serverUrl, merchantNo } = stored.value!
    if (config.merchantNo !== merchantNo) {
      const content = `在线支付商户号 ${merchantNo || '（空）'} → ${config.merchantNo}`
      void addLog({ module: '系统设置', action: '修改商户号', content })
    }
    // An open socket would stay with the old relay, or the old merchant.
    const hasMoved = config.serverUrl !== serverUrl || config.merchantNo !== merchantNo
    // This has to come before connectAfter, for disconnect also clears the planned connection, and
    // connect does nothing while the old socket counts as open.
    if (hasMoved || !config.enabled) await socket.disconnect()
    if (config.enabled) socket.connectAfter(500)
    await load()
  })

  async function start() {
    await load()
    if (form.enabled && form.serverUrl) void testing.run()
    // Awaited first, so that connect knows of a socket that is already open and doesn't ask for
    // another.
    await socket.readStatus()
    if (form.enabled) socket.connectAfter(1000)
  }
  void start()

  return { form, server, channels, socket, testing, saving }
}
