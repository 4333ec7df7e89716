/*
 * Makes up restaurant orders one id at a time and writes each with its lines, fee, payment, member
 * movement and activities. `drawOrder` first settles every figure of an order that must agree
 * across tables, then the writers turn the finished `Order` into rows. Orders depend on their
 * forerunners: the number of lines is drawn against `house.count('order_items')`, and refunds wait
 * in a queue until a later order comes up. So `openTill`'s function has to be called with
 * ascending ids and without gaps.
 */
import { toYuan } from '@/common/money'
import { pad } from './books'
import { DISHES, OPEN_ORDERS, TABLES, type House } from './house'
import { bookMovement, giveCoupon, someMember } from './members'
import { bookPayment, type Payment } from './payments'

export const ORDERS = 300_000
const LINES = 1_000_000

/**
 * Spreads the ids evenly over the house's time: id 1 gives share 0, id 150,001 gives 0.5, and the
 * last order stays just under 1.
 */
export const timeOfOrder = (house: House, id: number) => house.moment((id - 1) / ORDERS)

/**
 * Repeats are weights. `drawOrder` adds two more entries, so wechat gets 4 of 10 picks, and
 * balance is on offer to members alone.
 */
const payMethods = ['wechat', 'wechat', 'wechat', 'wechat', 'alipay', 'alipay', 'cash', 'cash']

function drawFate({ random }: House, id: number) {
  // Drawn even for open orders, which ignore it, so every order takes the same number of draws
  // here.
  const lot = random()
  if (id > ORDERS - OPEN_ORDERS) return id % 2 ? 'pending' : 'confirmed'
  if (lot < 0.015) return 'cancelled'
  // The refunds of the last orders would lie in the future.
  if (lot >= 0.025 || id > ORDERS - 1000) return 'completed'
  // What is left lies from 0.015 to 0.025: 0.4 % of orders are refunded in full, 0.3 % in part and
  // 0.3 % for one dish.
  return lot < 0.019 ? 'refunded' : lot < 0.022 ? 'partial_refunded' : 'dish_refunded'
}

/** All amounts in fen. */
function drawOrder(house: House, id: number) {
  const { random, upTo, favourite, staff } = house
  const time = timeOfOrder(house, id)
  const fate = drawFate(house, id)
  const open = fate === 'pending' || fate === 'confirmed'
  const paid = !open && fate !== 'cancelled'
  // Open orders count down to table 1 at the last id, so no two of them share a table.
  const table = open ? ORDERS - id + 1 : random() < 0.6 ? upTo(TABLES) : null
  const member = random() < 0.5 ? someMember(house) : null
  const seller = staff[favourite(staff.length) % staff.length]
  const guests = table ? upTo(5) : 1
  const method = house.pick([...payMethods, 'card', member ? 'balance' : 'cash'])
  // Without a table the order is paid the moment it is placed; at a table payment follows later,
  // but not after the house's present.
  const payTime = Math.min(house.now, time + upTo(3600) * Number(!!table))

  // How many lines are lacking to the even share of all lines up to this id. At id 3 the goal is
  // 10, so with 7 written `behind` is 3. An order that overshoots makes the next ones shorter,
  // which works only if earlier lines are already written.
  const behind = Math.round((id * LINES) / ORDERS) - house.count('order_items')
  const lines = Array.from({ length: Math.max(1, behind + (open ? 0 : upTo(5) - 3)) }, (_, n) => {
    const dish = house.dishes[favourite(DISHES) - 1]
    const quantity = random() < 0.8 ? 1 : 2
    // The first line is never a gift, because a dish refund pays back exactly that line.
    const gift = n > 0 && random() < 0.01
    const returned = n === 0 ? fate === 'dish_refunded' : n === 1 && random() < 0.01
    return { dish, quantity, fen: dish.fen * quantity, gift, returned }
  })

  // Gifts and returned lines cost nothing here; a returned first line comes back in through
  // `dishBack`.
  const original = lines.reduce((sum, line) => sum + (line.gift || line.returned ? 0 : line.fen), 0)
  const rate = random() < 0.1 ? 0.9 : 1
  const discount = Math.round(original * (1 - rate))
  const reduced = paid && original >= 5000 && random() < 0.35 ? 1000 : 0
  const couponed = paid && member && original >= 2000 && random() < 0.2 ? 500 : 0
  const fee = table ? guests * 200 : 0
  // For example 6000 of dishes at rate 0.9, with both reductions and three guests: 6000 - 600 -
  // 1000 - 500 + 600 = 4500. The thresholds of 5000 and 2000 keep the result above zero.
  const final = original - discount - reduced - couponed + fee
  const dishBack = fate === 'dish_refunded' ? lines[0].fen : 0
  // A third is rounded up, so 1000 gives back 334. A dish refund stays out of `back`, and the two
  // are never both set.
  const back = fate === 'refunded' ? final : fate === 'partial_refunded' ? Math.ceil(final / 3) : 0
  // Has to be a later id than this one, as the queue of an id is emptied before its own order is
  // drawn.
  const refundedBefore = id + favourite(900)

  // `received` is what the guest paid before any refund, so a dish sent back later is still in it.
  // The time of the refund is never earlier than the payment, even if the later order was placed
  // before that.
  return {
    ...{ id, no: house.orderNo(time, id), time, table, member, seller, guests, lines },
    ...{ original, rate, discount, reduced, couponed, fee, final, dishBack, back },
    ...{ paid, method, payTime, refundedBefore },
    status: fate === 'dish_refunded' ? 'completed' : fate,
    received: paid ? final + dishBack : 0,
    refundTime: Math.max(payTime, timeOfOrder(house, refundedBefore)),
  }
}

type Order = ReturnType<typeof drawOrder>

function writeOrder({ add, local, utc }: House, order: Order) {
  const { id, no, time, paid, back, fee } = order
  add('orders', time, {
    id,
    order_no: no,
    table_id: order.table,
    member_id: order.member,
    customer_no: order.table ? null : `A${pad(id % 274, 4)}`,
    guest_count: order.guests,
    original_amount: toYuan(order.original),
    discount_amount: toYuan(order.discount),
    discount_rate: order.rate,
    final_amount: toYuan(order.final),
    received_amount: toYuan(order.received),
    pay_method: paid ? order.method : null,
    status: order.status,
    employee_id: order.seller.id,
    operator_id: order.seller.id,
    order_time: local(time),
    pay_time: paid ? local(order.payTime) : null,
    refund_time: back ? local(order.refundTime) : null,
    refund_no: back ? `RF${no}` : null,
    refunded_amount: toYuan(back),
    points_earned: paid && order.member ? Math.floor(order.final / 100) : 0,
    created_at: utc(time),
    updated_at: local(paid ? order.payTime : time),
  })
  // Orders without a table have no fee and get no row.
  if (!fee) return
  add('order_additional_fees', time, {
    order_id: id,
    order_no: no,
    fee_config_id: 1,
    fee_name: '茶水费',
    fee_type: 'per_guest',
    amount: toYuan(fee),
    base_amount: 0,
    config_amount: 2,
    created_at: utc(time),
  })
}

function writeLines({ add, local, utc, random, pick, upTo }: House, order: Order) {
  const { id, no, time } = order
  for (const { dish, quantity, fen, gift, returned } of order.lines) {
    // The row's id is kept for the refund below. The line's own discount rate is drawn only now
    // and enters no amount.
    const line = add('order_items', time, {
      order_id: id,
      order_no: no,
      dish_id: dish.id,
      dish_name: dish.name,
      category_id: dish.category,
      price: toYuan(dish.fen),
      quantity,
      subtotal: toYuan(fen),
      discount_rate: gift || random() < 0.98 ? 10 : 8,
      is_gift: Number(gift),
      status: returned ? 2 : 0,
      is_returned: Number(returned),
      serving_status: Number(order.paid),
      kitchen_printed: 1,
      kitchen_printed_at: local(time),
      created_at: utc(time),
    })
    if (!returned) continue
    add('order_item_refunds', time, {
      order_id: id,
      order_no: no,
      order_item_id: line,
      dish_name: dish.name,
      quantity,
      refund_amount: toYuan(fen),
      cost_amount: toYuan(fen * 0.4),
      refund_reason: pick(['上错菜', '等待太久', '口味不符']),
      is_served: upTo(2) - 1,
      operator: order.seller.name,
      refund_time: local(time),
    })
  }
}

function writeCheckout(house: House, order: Order) {
  // Called for paid orders only. The payment, and a member's movement with a minus sign, both
  // carry `received`, not `final`.
  const { id, no, member, method, payTime, received } = order
  const online = method === 'wechat' || method === 'alipay'
  bookPayment(house, payTime, {
    ...{ no: `PAY${no}`, orderNo: no, method, type: 'pay', fen: received },
    extra: online ? { out_trade_no: `T${no}`, platform_order_no: `P${no}` } : undefined,
  })
  if (member) {
    bookMovement(house, payTime, { member, fen: -received, order: id, remark: `消费-订单${no}` })
    if (order.couponed) giveCoupon(house, payTime, member, id)
  }
  // Twelve equal seasons: ids 1 to 25,000 fall in season 1, and 25,001 opens season 2.
  const season = Math.ceil((id * 12) / ORDERS)
  for (const [type, rule, name, fen] of [
    ['fullreduce', season, `满减第${season}期`, order.reduced],
    ['coupon', house.coupon, '五元券', order.couponed],
  ] as const) {
    if (!fen) continue
    house.add('order_activities', order.time, {
      order_no: no,
      activity_type: type,
      activity_id: rule,
      activity_name: name,
      discount_amount: toYuan(fen),
      created_at: house.local(payTime),
    })
  }
}

/**
 * `fen` repeats the whole payment and `back` says how much of it is returned. The `RF` number must
 * equal the `refund_no` that `writeOrder` stored.
 */
function refundOf({ id, no, method, received, back, dishBack }: Order): Payment {
  const refund = { orderNo: no, method, type: 'refund', fen: received } as const
  if (back) return { ...refund, no: `RF${no}`, back }
  const mark = id.toString(36).toUpperCase()
  return { ...refund, no: `RFD${no}${mark}`, back: dishBack, extra: { source: 'dish_refund' } }
}

/** Sells the orders one after the other; refunds are booked up to three days after their sale. */
export function openTill(house: House): (id: number) => void {
  // Sold orders by the id before which their refund is booked.
  const refundsBefore: Order[][] = []
  return (id) => {
    // Refunds due go first, so they land among the payments of their own time instead of right
    // behind their sale.
    for (const sold of refundsBefore[id] ?? []) bookPayment(house, sold.refundTime, refundOf(sold))
    const order = drawOrder(house, id)
    writeOrder(house, order)
    writeLines(house, order)
    if (order.paid) writeCheckout(house, order)
    if (order.back || order.dishBack) (refundsBefore[order.refundedBefore] ??= []).push(order)
  }
}
