export type OperationType = 'create' | 'update' | 'delete' | 'login' | 'logout' | 'fund' | 'query'

const wording: [OperationType, RegExp][] = [
  ['create', /新增|创建|添加|注册/],
  ['update', /修改|更新|编辑/],
  ['delete', /删除|移除/],
  ['login', /登录/],
  ['logout', /登出|退出/],
  ['fund', /充值|退款|退菜|结账|收款|交班|抹零|免单|拒单|押金/],
]

/** The kind of an operation by the wording of its action; the first match decides. */
export const operationTypeOf = (action: string): OperationType =>
  wording.find(([, words]) => words.test(action))?.[0] ?? 'query'
