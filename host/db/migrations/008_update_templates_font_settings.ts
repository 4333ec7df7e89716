/*
 * Fills in missing font settings in the JSON of the print templates and raises small text on
 * receipts and kitchen slips. Templates that need nothing are not written, so a second run finds
 * nothing left to do.
 */
import type { Id } from '@/common/id'
import type { Connection } from '@/host/db/connection'
import { attempt, change, logOf, reported } from './helpers'

const log = logOf('008')

interface Template {
  id: Id
  name: string
  type: string
  template_data: string
}

export function up(db: Connection): void {
  reported(log, '更新失败:', () => {
    const templates = db
      .prepare('SELECT id, name, type, template_data FROM print_templates')
      .all<Template>()
    log(`找到 ${templates.length} 个模板需要更新`)
    for (const { id, name, type, template_data } of templates) {
      attempt(db, log, `✗ 解析模板失败: ${name}`, () => {
        const template = JSON.parse(template_data)
        const changes: string[] = []
        if (!template.fontFamily) {
          template.fontFamily = "SimHei, '黑体', sans-serif"
          changes.push('添加fontFamily=黑体')
        }
        // Only a missing value is filled in, so a stored false survives. An empty fontFamily, by
        // contrast, is replaced above.
        if (template.fontBold === undefined) {
          template.fontBold = true
          changes.push('添加fontBold=true')
        }
        const { fontSize } = template
        // Only the numbers 12 and 14 become 16; a size such as 13 or 18 stays, as do templates of
        // other types.
        if ((type === 'receipt' || type === 'kitchen') && (fontSize === 12 || fontSize === 14)) {
          template.fontSize = 16
          changes.push(`fontSize: ${fontSize}→16`)
        }
        if (changes.length === 0) {
          log(`- 跳过模板: ${name} (${type}) - 已是最新`)
          return
        }
        change(
          db,
          'UPDATE print_templates SET template_data = ? WHERE id = ?',
          JSON.stringify(template),
          id,
        )
        log(`✓ 更新模板: ${name} (${type}) - ${changes.join(', ')}`)
      })
    }
    log('✓ 模板字体设置更新完成')
  })
}
