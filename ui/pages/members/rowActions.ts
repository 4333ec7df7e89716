import type { RowAction } from '@/ui/components/rowActions'
import { fail, refuse } from '@/ui/core/actions'
import { hasPermission } from '@/ui/core/staff/permissions'
import { moneyOf } from '@/ui/lib/members/balance'
import type { Member } from '@/ui/lib/members/memberList'
import type { PermissionCode } from '@/ui/lib/staff/permissions'

const actions = {
  detail: { label: '详情', type: 'primary', primary: true },
  recharge: { label: '充值', type: 'success', primary: true, right: 'balance_recharge' },
  pointsExchange: { label: '积分兑换', type: 'success', right: 'points_exchange' },
  refund: { label: '退款', type: 'danger', right: 'balance_refund' },
  gifts: { label: '赠品', type: 'info' },
  edit: { label: '编辑', type: 'primary', right: 'member_edit' },
  changeLevel: { label: '修改等级', type: 'warning', right: 'change_level' },
  deactivate: { label: '注销', type: 'danger', right: 'member_delete' },
  records: { label: '记录', type: 'warning' },
} satisfies Record<string, Omit<RowAction, 'key'> & { right?: PermissionCode }>

export type MemberAction = keyof typeof actions

function isAllowed(key: MemberAction): boolean {
  const action = actions[key]
  return !('right' in action) || hasPermission(action.right)
}

export const getRowActions = (): RowAction[] =>
  (Object.keys(actions) as MemberAction[])
    .filter(isAllowed)
    .map((key) => ({ key, ...actions[key] }))

/** Tells why not. */
export const mayAct = (key: MemberAction): boolean =>
  isAllowed(key) || fail('', '您没有该操作权限，请联系店长或老板')

export const hasToRefund = (member: Member | null): boolean =>
  (!!member && moneyOf(member).balance > 0) || refuse('该会员余额为0，无法退款')
