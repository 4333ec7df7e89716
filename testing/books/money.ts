import type { Id } from '@/common/id'

/** Fen, and the way they went. */
export interface Payment {
  fen: number
  method: string
}

interface PaidOrder {
  method: string
  memberId: Id | null
  deposit?: Payment
  took: number
  refunded: number
  /** What `method` took and has not paid back. */
  left: number
  giftSpent: number
}

/**
 * The money that changed hands, in fen, as somebody beside the till would note it. It shares no
 * code with the application and never reads its books.
 */
export class Money {
  drawer = 0
  readonly orders = new Map<string, PaidOrder>()
  private readonly deposits = new Map<Id | null, Payment>()
  private readonly accounts = new Map<Id | null, { principal: number; gift: number }>()

  accountOf(memberId: Id | null) {
    if (!this.accounts.has(memberId)) this.accounts.set(memberId, { principal: 0, gift: 0 })
    return this.accounts.get(memberId)!
  }

  private receive({ fen, method }: Payment) {
    if (method === 'cash') this.drawer += fen
  }

  private payOut({ fen, method }: Payment) {
    this.receive({ fen: -fen, method })
  }

  recharge(memberId: Id, payment: Payment, gift: number) {
    this.receive(payment)
    this.accountOf(memberId).principal += payment.fen
    this.accountOf(memberId).gift += gift
  }

  refundBalance(memberId: Id, payment: Payment) {
    this.payOut(payment)
    this.accountOf(memberId).principal -= payment.fen
    this.accountOf(memberId).gift = 0
  }

  collectDeposit(reservationId: Id, payment: Payment) {
    this.receive(payment)
    this.deposits.set(reservationId, payment)
  }

  private takeDeposit(reservationId: Id | null) {
    const held = this.deposits.get(reservationId)
    this.deposits.delete(reservationId)
    return held
  }

  returnDeposit(reservationId: Id) {
    const held = this.takeDeposit(reservationId)
    if (held) this.payOut(held)
  }

  /** A deposit goes into the bill first, and what is over goes back the way it came. */
  sell(
    orderNo: string,
    guest: { memberId: Id | null; reservationId: Id | null },
    bill: number,
    payment: Payment,
  ) {
    const held = this.takeDeposit(guest.reservationId)
    const deposit = held && { ...held, fen: Math.min(held.fen, bill) }
    if (held) this.payOut({ ...held, fen: Math.max(0, held.fen - bill) })

    this.receive(payment)
    let giftSpent = 0
    if (payment.method === 'balance') {
      const account = this.accountOf(guest.memberId)
      giftSpent = Math.min(account.gift, payment.fen)
      account.gift -= giftSpent
      account.principal -= payment.fen - giftSpent
    }
    const took = payment.fen + (deposit?.fen ?? 0)
    const { method } = payment
    const order = { ...guest, method, deposit, took, refunded: 0, left: payment.fen, giftSpent }
    this.orders.set(orderNo, order)
  }

  /** Goes back the way the order was paid; to an account, the gift money first. */
  refundDishes(orderNo: string, fen: number) {
    const order = this.orders.get(orderNo)!
    order.refunded += fen
    order.left -= fen
    this.payOut({ fen, method: order.method })
    if (order.method !== 'balance') return
    const gift = Math.min(order.giftSpent, fen)
    order.giftSpent -= gift
    this.accountOf(order.memberId).gift += gift
    this.accountOf(order.memberId).principal += fen - gift
  }

  /** Likewise, but the refund that leaves nothing of an order holds its deposit. */
  refund(orderNo: string, fen: number) {
    const order = this.orders.get(orderNo)!
    const { deposit, took, refunded } = order
    const ofDeposit = deposit && refunded + fen >= took ? Math.min(deposit.fen, fen) : 0
    if (deposit) this.payOut({ ...deposit, fen: ofDeposit })
    order.refunded += ofDeposit
    this.refundDishes(orderNo, fen - ofDeposit)
  }
}
