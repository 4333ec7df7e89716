import { messageOf } from '@/common/error'
import { close, init } from './db'

/** Run by hand: forgets the stored hot keys, so that the cashier takes the built-in ones. */
try {
  const { changes } = init().prepare("DELETE FROM settings WHERE key = 'hotkey_config'").run()
  console.log('✅ 已删除旧的快捷键配置')
  console.log('影响行数:', changes)
  console.log('请重启应用，快捷键将使用正确的默认配置')
  close()
} catch (error) {
  console.error('❌ 操作失败:', messageOf(error))
  process.exitCode = 1
}
