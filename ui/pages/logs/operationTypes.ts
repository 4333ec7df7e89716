import type { Tone } from '@/ui/lib/format'

/** The kinds of operations by which the log can be filtered. */
export const operationTypes: Record<string, { label: string; type: Tone }> = {
  login: { label: '登录', type: 'success' },
  logout: { label: '登出', type: 'info' },
  create: { label: '新增', type: 'primary' },
  update: { label: '修改', type: 'warning' },
  delete: { label: '删除', type: 'danger' },
  query: { label: '查询', type: 'info' },
}
