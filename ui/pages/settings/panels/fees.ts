/**
 * Gives each fee type and scope its wording, tag colour and, for types, the way an amount is
 * written. The two lookups at the end turn stored text into these records.
 */
export const feeTypes = {
  fixed: {
    choice: '固定金额',
    tag: '固定金额',
    tone: 'success',
    unit: '元',
    hint: '订单收取固定金额的附加费',
    show: (amount: number) => `¥${amount}`,
  },
  percentage: {
    choice: '百分比',
    tag: '百分比',
    tone: 'warning',
    unit: '%',
    hint: '按订单金额的百分比收取附加费',
    show: (amount: number) => `${amount}%`,
  },
  per_guest: {
    choice: '按客人人数',
    tag: '按人数',
    tone: 'info',
    unit: '元/人',
    hint: '按实际就餐人数收取附加费（每人固定金额）',
    show: (amount: number) => `¥${amount}/人`,
  },
} as const

export const feeScopes = {
  all: { label: '所有订单', tone: 'primary' },
  dine_in: { label: '仅堂食', tone: 'success' },
  takeout: { label: '仅外卖', tone: 'warning' },
} as const

/**
 * An unknown type is treated as per guest, so 3 would be shown as ¥3/人.
 */
export const feeTypeOf = (type: string) =>
  feeTypes[type as keyof typeof feeTypes] ?? feeTypes.per_guest

/**
 * An unknown scope falls back to takeout.
 */
export const feeScopeOf = (scope: string) =>
  feeScopes[scope as keyof typeof feeScopes] ?? feeScopes.takeout
