/*
 * Adds the auto_launch setting with the text '1', which means enabled, and logs whether it was
 * added or skipped.
 */
import type { Connection } from '@/host/db/connection'
import { addSetting, logOf, reported } from './helpers'

const log = logOf('011')

export function up(db: Connection): void {
  log('添加自动启动配置...')
  reported(log, '✗ 迁移失败:', () => {
    const added = addSetting(db, ['auto_launch', '1', 'boolean', '开机自动启动'])
    log(added ? '✓ 已添加 auto_launch 配置，默认值: 1 (启用)' : '- auto_launch 配置已存在，跳过')
    log('✓ 迁移完成')
  })
}
