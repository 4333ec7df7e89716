/*
 * Fills the tables beside the sales: stock adjustments, the operation log, print history and
 * shifts. The first three functions write one row per call at a time that the caller chooses, two
 * of them varying it by the running number `n`. `workShifts` writes all its shifts in one go.
 */
import { STOCKED_DISHES, type House } from './house'

const SHIFTS = 2000

export function moveStock(house: House, time: number, n: number) {
  const dish = house.dishes[house.favourite(STOCKED_DISHES) - 1]
  // Nineteen sales of one are followed by one delivery of 19, so twenty calls in a row cancel out.
  const sale = n % 20 > 0
  house.add('stock_adjustments', time, {
    dish_id: dish.id,
    dish_name: dish.name,
    adjust_type: sale ? 'sale' : 'add',
    before_stock: 500,
    adjust_amount: sale ? -1 : 19,
    after_stock: sale ? 499 : 519,
    reason: sale ? `销售-订单${house.orderNo(time)}` : '进货',
    operator_id: house.staff[0].id,
    operator_name: house.staff[0].name,
    created_at: house.local(time),
  })
}

const operations = [
  ['fund', '收银台', '结账'],
  ['fund', '收银台', '结账'],
  ['query', '收银台', '下单'],
  ['create', '会员管理', '新增会员'],
  ['update', '菜品管理', '修改菜品'],
  ['login', '系统', '登录'],
]

export function logOperation({ add, local, orderNo, pick, upTo, staff }: House, time: number) {
  const [type, module, action] = pick(operations)
  const { id, name } = pick(staff)
  add('operation_logs', time, {
    employee_id: id,
    type,
    module,
    action,
    details: `${action} ${orderNo(time)}，金额 ¥${upTo(300)} (操作员: ${name})`,
    ip_address: '127.0.0.1',
    created_at: local(time),
  })
}

export function recordPrint(house: House, time: number, n: number) {
  // The printer and `print_type` hang on the same parity: odd numbers go to the second printer as
  // kitchen slips.
  const printer = house.printers[n % 2]
  const failed = house.random() < 0.01
  house.add('print_history', time, {
    printer_id: printer.id,
    printer_name: printer.name,
    print_type: n % 2 ? 'kitchen' : 'receipt',
    content_type: 'order',
    order_no: house.orderNo(time),
    status: failed ? 'failed' : 'success',
    error_message: failed ? '连接超时' : null,
    print_mode: 'escpos',
    paper_size: '80mm',
    duration: house.upTo(300),
    created_at: house.local(time),
    completed_at: house.local(time),
  })
}

/**
 * Built once, as all closed shifts share it. Its totals match the columns written below: 150
 * orders, 20,000 in all and 4000 in cash.
 */
const shiftSnapshot = JSON.stringify({
  caliber: 'v2-dual-dimension',
  orderCount: 150,
  grossAmount: 20_000,
  refundCount: 1,
  refundAmount: 80,
  cash: { expected: 4000, actual: 4000, difference: 0 },
})

/** Today's shift is still open. */
export function workShifts({ add, local, firstDay, today, staff }: House) {
  // Cuts the time from `firstDay` to `today` into equal parts; `startOf(SHIFTS)` is `today`
  // itself.
  const startOf = (n: number) => firstDay + Math.floor((n * (today - firstDay)) / SHIFTS)
  // Runs one past the closed shifts, and that last round writes the open one. Each closed shift
  // ends exactly where the next begins.
  for (let n = 0; n <= SHIFTS; n++) {
    const closed = n < SHIFTS
    add('shift_records', startOf(n), {
      employee_id: staff[n % staff.length].id,
      shift_type: n % 2 ? '早班' : '晚班',
      status: closed ? 'closed' : 'open',
      reserve_amount: 500,
      cash_amount: closed ? 4000 : 500,
      total_amount: closed ? 20_000 : 0,
      order_count: closed ? 150 : 0,
      expected_cash: closed ? 4000 : null,
      actual_cash: closed ? 4000 : null,
      difference_amount: closed ? 0 : null,
      stats_data: closed ? shiftSnapshot : null,
      created_at: local(startOf(n)),
      end_time: closed ? local(startOf(n + 1)) : null,
      updated_at: local(startOf(closed ? n + 1 : n)),
    })
  }
}
