/** The ways in which a guest can pay, as buttons and lists name them. */
export const shortPayMethodLabels = {
  cash: '现金',
  wechat: '微信',
  alipay: '支付宝',
  card: '银行卡',
  balance: '会员余额',
}

/** Tables that must know every way to pay are typed by it, so that a new one is asked for. */
export type PayMethod = keyof typeof shortPayMethodLabels

/** Taken through the payment gateway, which also pays a refund back. */
export type OnlinePayMethod = 'wechat' | 'alipay'
export type OfflinePayMethod = Exclude<PayMethod, OnlinePayMethod>

export const isOnlinePayMethod = (method: string | null): method is OnlinePayMethod =>
  method === 'wechat' || method === 'alipay'

export const orderPayMethodLabels: Record<string, string> = {
  ...shortPayMethodLabels,
  mixed: '组合支付',
  free: '免单',
}

/** As receipts and reports name them. */
export const payMethodLabels: Record<string, string> = {
  ...orderPayMethodLabels,
  wechat: '微信支付',
}

export const payMethodLabel = (method: string | null | undefined): string =>
  payMethodLabels[method || 'cash'] ?? '现金'

const paymentStatusLabels: Record<string, string> = {
  pending: '待支付',
  success: '支付成功',
  failed: '支付失败',
  closed: '已关闭',
  refunded: '已退款',
  not_exist: '订单不存在',
}

/** Codes that nobody knows are shown as they are. */
export const formatPayMethod = (method?: string | null): string =>
  method ? (payMethodLabels[method] ?? method) : '-'
export const formatPaymentStatus = (status: string): string => paymentStatusLabels[status] ?? status
