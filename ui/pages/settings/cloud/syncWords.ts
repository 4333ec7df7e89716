import type { Events } from '@/host/bridge/events'

const typeLabels: Record<string, string> = {
  order: '订单',
  payment_record: '支付流水',
  order_item_refund: '退菜记录',
  order_item_addition: '加菜记录',
  order_additional_fee: '附加费',
  member: '会员',
  member_gift: '会员赠品',
  points_exchange_record: '积分兑换',
  member_coupon: '会员券',
  member_transaction: '会员流水',
  stock_adjustment: '库存调整',
  stock_check: '盘点单',
  dish: '菜品',
  table: '桌台',
  reservation: '预订',
  combo_package: '套餐',
  employee: '员工',
  shift_record: '交班记录',
}

/** A count below zero is one that the host could not make. */
export const waitingRowsText = (counts: Record<string, number>): string =>
  Object.entries(counts)
    .filter(([, count]) => count !== 0)
    .map(([type, count]) => `${typeLabels[type] ?? type} ${count < 0 ? '统计异常' : `${count} 条`}`)
    .join('、')

const directions: Record<string, string> = { pull: '拉取', push: '推送', auth: '认证' }

export const directionLabel = (direction: string) => directions[direction] ?? (direction || '-')

export type Look = { label: string; tone: 'success' | 'warning' | 'danger' | 'info' }

const results: Record<string, Look> = {
  success: { label: '成功', tone: 'success' },
  partial: { label: '部分成功', tone: 'warning' },
  failed: { label: '失败', tone: 'danger' },
}

export const resultLook = (status: string): Look =>
  results[status] ?? { label: status || '-', tone: 'info' }

export const needsPerson = (reason: string) => /云端已删除|待人工处理/.test(reason)

export const percentOf = ({ stage, current, total }: Events['sync:progress']): number =>
  stage !== 'done' && total > 0 ? Math.min(100, Math.round((current / total) * 100)) : 100
