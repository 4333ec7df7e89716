/*
 * Gives label templates without an orientation the value 'horizontal' in their JSON. Templates of
 * other types are not read.
 */
import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { attempt, change, logOf, reported } from './helpers'

const log = logOf('010')

export function up(db: Connection): void {
  reported(log, '更新失败:', () => {
    const templates = db
      .prepare("SELECT id, name, template_data FROM print_templates WHERE type = 'label'")
      .all<{ id: Id; name: string; template_data: string }>()
    log(`找到 ${templates.length} 个标签模板需要更新`)
    for (const { id, name, template_data } of templates) {
      attempt(db, log, `✗ 解析模板失败: ${name}`, () => {
        const template = JSON.parse(template_data)
        // A value that is already set is kept, 'vertical' included, while a missing, null or empty
        // one is filled in. After a successful update the template is therefore skipped on the
        // next run.
        if (template.orientation) {
          log(`- 跳过模板: ${name} - 已有 orientation 属性`)
          return
        }
        template.orientation = 'horizontal'
        change(
          db,
          'UPDATE print_templates SET template_data = ? WHERE id = ?',
          JSON.stringify(template),
          id,
        )
        log(`✓ 更新模板: ${name} - 添加 orientation=horizontal`)
      })
    }
    log('✓ 标签模板方向属性添加完成')
  })
}
