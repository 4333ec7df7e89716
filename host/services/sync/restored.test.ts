import { expect, test } from 'vitest'
import { openConnection } from '@/host/db/connection'
import { openTill, tillAndOffice, type Till } from '@/testing/till'
import { prepareForSync, readIdCounters } from './idCounters'

const FOREIGN = `protected:v1:${btoa('encrypted on another computer, long ago')}`

function recharge({ db }: Till, no: string, amount: number) {
  db.exec(`UPDATE members SET balance = balance + ${amount}, balance_principal = balance + ${amount};
    INSERT INTO member_transactions (member_id, type, amount, gift_amount, transaction_no)
      VALUES (1, 'recharge', ${amount}, 0, '${no}')`)
}

function payOrder({ db }: Till) {
  db.exec(`UPDATE orders SET status = 'completed', pay_method = 'balance', final_amount = 50;
    UPDATE members SET balance = balance - 50, balance_principal = balance - 50;
    INSERT INTO member_transactions (member_id, type, amount, gift_amount, order_id)
      VALUES (1, 'consume', -50, 0, 1);
    UPDATE member_coupons SET status = 1`)
}

test.each([
  ['its own PC', 'went up', 350],
  ['another PC', 'went up', 350],
  ['another PC', 'was lost', 400],
])(
  'a backup restored on %s, after which the rest %s, leaves the member ¥%i',
  async (place, rest, balance) => {
    const { office, ...till } = await tillAndOffice()
    const live = till as Till
    const cycle = async ({ sync }: Till) => {
      office.advance(60)
      await sync.syncCycle()
    }
    live.db.exec("INSERT INTO members (phone, balance) VALUES ('138', 0)")
    recharge(live, 'R1', 100)
    for (let round = 0; round < 3; round++) await cycle(live)

    recharge(live, 'R2', 300)
    live.db.exec(`INSERT INTO orders (order_no, status) VALUES ('A', 'pending');
      INSERT INTO order_items (order_id, order_no, price, quantity) VALUES (1, 'A', 50, 1);
      INSERT INTO member_coupons (member_id, coupon_id, coupon_no) VALUES (1, 1, 'CP1')`)
    const backup = openConnection(live.db.serialize())
    if (rest === 'went up') {
      await cycle(live)
      payOrder(live)
      await cycle(live)
    }

    prepareForSync(backup, place === 'its own PC' ? readIdCounters(live.db) : undefined)
    if (place === 'another PC')
      backup.exec(
        `UPDATE sync_config SET value = '${FOREIGN}' WHERE key IN ('secretKey', 'syncToken')`,
      )
    const restored = openTill(office, backup)
    for (let round = 0; round < 3; round++) await cycle(restored)

    const went = rest === 'went up'
    expect(office.rows('member').map(({ data }) => data.balance)).toEqual([balance])
    expect(restored.row('SELECT balance, balance_principal FROM members')).toEqual({
      balance,
      balance_principal: balance,
    })
    const amounts = went ? [100, 300, -50] : [100, 300]
    expect(office.rows('member_transaction').map(({ data }) => data.amount)).toEqual(amounts)
    expect(restored.rows('SELECT amount FROM member_transactions')).toHaveLength(amounts.length)
    expect(office.rows('order').map(({ data }) => data.status)).toEqual(went ? ['completed'] : [])
    expect(office.rows('member_coupon').map(({ data }) => data.status)).toEqual([went ? 1 : 0])
    expect(restored.row('SELECT status FROM member_coupons')).toEqual({ status: went ? 1 : 0 })

    restored.db.exec("UPDATE orders SET status = 'cancelled'")
    await cycle(restored)
    expect(office.rows('order').map(({ data }) => data.status)).toEqual(['cancelled'])
  },
)
