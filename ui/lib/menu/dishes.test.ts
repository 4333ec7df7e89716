/*
 * Checks when a dish may be sold: by its sale windows, and by its stock against what the cart
 * already holds. The `dish` helper gives a managed dish on sale, and each case changes only the
 * values it is about. Sale windows pass through JSON text, as they are stored; stock cases build
 * real cart lines with `dishLine`.
 */
import { describe, expect, test } from 'vitest'
import { dishLine } from '@/ui/lib/cart/cartOperations'
import type { StockSettings } from '@/ui/lib/settings/cashierSettings'
import { checkStock, type Dish } from './dishes'
import { isInSaleWindow } from './saleWindows'

const dish = (values: Partial<Dish> = {}): Dish => ({
  id: 1,
  name: '鲈鱼',
  price: 48,
  status: 1,
  stock_enabled: 1,
  ...values,
})

describe('sale windows', () => {
  const lunch = { dateRange: null, times: [{ start: '11:00', end: '14:00' }] }
  // A date and time without a zone is read as local time, so the cases give the same result in any
  // time zone.
  const at = (time: string) => new Date(`2026-03-01T${time}`)

  // Data that can't be read leaves the dish on sale, whereas a readable group without times closes
  // it. The end minute belongs to the window: 14:00:59 is still open, 14:01:00 no longer.
  test.each<[string, unknown, string, boolean]>([
    ['opens with its first minute', [lunch], '11:00:00', true],
    ['closes after its last', [lunch], '14:00:59', true],
    ['is closed a minute later', [lunch], '14:01:00', false],
    ['ended yesterday', [{ ...lunch, dateRange: ['2026-02-01', '2026-02-28'] }], '12:00', false],
    ['ends today', [{ ...lunch, dateRange: ['2026-02-01', '2026-03-01'] }], '12:00', true],
    [
      'past midnight matches nothing',
      [{ times: [{ start: '22:00', end: '02:00' }] }],
      '23:00',
      false,
    ],
    ['a group without times sells nothing', [{ times: [] }], '12:00', false],
    ['and leaves the other groups their windows', [lunch, { dateRange: null }], '15:00', false],
    ['windows outside a group restrict nothing', lunch.times, '15:00', true],
    ['unreadable groups restrict nothing', [null], '03:00', true],
    ['unreadable times restrict nothing', [{ times: ['11:00-14:00'] }], '03:00', true],
  ])('%s', (_, groups, time, open) => {
    expect(isInSaleWindow(dish({ time_limit: JSON.stringify(groups) }), at(time))).toBe(open)
  })

  test('broken text restricts nothing', () => {
    expect(isInSaleWindow(dish({ time_limit: '[{' }))).toBe(true)
  })
})

describe('stock', () => {
  // With a warning threshold of 10, the stock of 3 below is low enough to be mentioned.
  const settings = (action: StockSettings['stock_shortage_action']): StockSettings => ({
    enabled: true,
    stock_shortage_action: action,
    stock_warning_threshold: 10,
  })

  // In floating point 0.1 + 0.2 is slightly more than 0.3, so the first case also proves that the
  // ordered sum is rounded before it is shown. With 3 in stock and 2 ordered, one more portion
  // still fits, and the warning names the whole stock of 3, not the 1 that is left.
  test.each<[string, Partial<Dish>, number[], 'allow' | 'forbid', object]>([
    [
      'a weighed dish is sold to the last gram',
      { stock: 0.3, is_weight: 1 },
      [0.1, 0.2],
      'forbid',
      { refused: '库存仅剩 0.3kg，购物车已点 0.3kg' },
    ],
    [
      'half a portion is none',
      { stock: 0.5 },
      [],
      'forbid',
      { refused: '该菜品库存不足，无法点餐' },
    ],
    [
      'what is left of it still sells',
      { stock: 3 },
      [2],
      'forbid',
      { warning: '该菜品库存仅剩 3份' },
    ],
    ['selling on is allowed', { stock: 0 }, [5], 'allow', { warning: '该菜品库存不足，请注意' }],
    ['a dish without stock keeping', { stock: 0, stock_enabled: 0 }, [], 'forbid', {}],
  ])('%s', (_, values, ordered, action, answer) => {
    // The lines come from the default dish and share its id with the one under test; lines of
    // another id wouldn't count as ordered.
    const lines = ordered.map((quantity) => dishLine(dish(), { quantity }))
    expect(checkStock(dish(values), lines, settings(action))).toEqual(answer)
  })
})
