/** Form rules that several editing forms share. */

export const requiredRule = (label: string, trigger: 'blur' | 'change' = 'blur') => ({
  required: true,
  message: `请输入${label}`,
  trigger,
})

export const requiredSelectRule = (label: string) => ({
  required: true,
  message: `请选择${label}`,
  trigger: 'change' as const,
})

export const phoneRule = {
  pattern: /^1[3-9]\d{9}$/,
  message: '请输入正确的手机号',
  trigger: 'blur' as const,
}

/**
 * No sign, no leading zero and one or two digits after a point: 0.5 passes, .5 and 01 do not.
 */
const money = /^(0|[1-9]\d*)(\.\d{1,2})?$/

const moneyCheck = (message: string, accepts: (amount: number) => boolean) => ({
  // Blank input passes, so a mandatory amount needs `requiredRule` as well. `accepts` sees only
  // amounts that matched the pattern.
  validator: (_rule: unknown, value: unknown): boolean =>
    value == null || value === '' || (money.test(String(value)) && accepts(Number(value))),
  message,
  trigger: 'blur' as const,
})

export const moneyRule = moneyCheck('请输入正确的金额（最多2位小数）', () => true)
export const positiveMoneyRule = moneyCheck('金额必须大于0', (amount) => amount > 0)
