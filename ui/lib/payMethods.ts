export const payMethodLabels: Record<string, string> = {
  cash: '现金',
  wechat: '微信支付',
  alipay: '支付宝',
  card: '银行卡',
  balance: '会员余额',
  mixed: '组合支付',
  free: '免单',
}

export const payMethodLabel = (method: string | null | undefined): string =>
  payMethodLabels[method || 'cash'] ?? '现金'
