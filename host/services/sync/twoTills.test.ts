import { expect, onTestFinished, test } from 'vitest'
import { openConnection } from '@/host/db/connection'
import { startFakeHeadOffice, type FakeHeadOffice, type Trouble } from '@/testing/fakes/headOffice'
import type { Fields } from '@/testing/fakes/headOffice/books'
import { seededRandom } from '@/testing/random'
import { openTill, type Till } from '@/testing/till'
import { pushedTypes, tablesOf } from './push/rules'

const STEPS = 400
const troubles: Trouble[] = [
  { drop: true },
  { drop: true, carriedOut: true },
  { status: 503 },
  { status: 401 },
]

/** What cashiers and head office do, by chance. */
function trade(office: FakeHeadOffice, random: () => number) {
  let serial = 0
  const pick = <T>(list: T[]): T => list[Math.floor(random() * list.length)]
  const price = () => Math.ceil(random() * 5000) / 100

  function book({ db, rows }: Till, type: string, amount: number) {
    const phone = `1380000000${Math.floor(random() * 6)}`
    if (rows('SELECT 1 FROM members WHERE phone = ?', phone).length === 0)
      db.prepare('INSERT INTO members (phone) VALUES (?)').run(phone)
    db.prepare('UPDATE members SET balance = ROUND(balance + ?, 2) WHERE phone = ?').run(
      amount,
      phone,
    )
    db.prepare(
      `INSERT INTO member_transactions (member_id, type, amount, remark)
       SELECT id, ?, ?, ? FROM members WHERE phone = ?`,
    ).run(type, amount, `M${++serial}`, phone)
  }

  function sell(till: Till) {
    const dish = pick(till.rows('SELECT id, price FROM dishes'))
    if (!dish) return
    const orderNo = `S${++serial}`
    till.db.exec(`
      INSERT INTO orders (order_no, status, final_amount) VALUES ('${orderNo}', 'completed', ${dish.price});
      INSERT INTO order_items (order_id, order_no, dish_id, price, quantity)
        VALUES (last_insert_rowid(), '${orderNo}', ${dish.id}, ${dish.price}, 1);
      INSERT INTO payment_transactions (transaction_no, order_no, pay_method, amount)
        VALUES ('PAY${orderNo}', '${orderNo}', 'cash', ${dish.price});
      UPDATE dishes SET stock = stock - 1 WHERE id = ${dish.id}`)
    if (random() < 0.5) book(till, 'consume', -Number(dish.price))
  }

  const amend = (table: string, change: string) => (till: Till) => {
    const row = pick(till.rows(`SELECT id FROM ${table} ORDER BY id DESC LIMIT 3`))
    if (row) till.db.exec(`UPDATE ${table} SET ${change} WHERE id = ${row.id}`)
  }
  /** No till changes a price, so that it stays as head office has `asked`. */
  const terms = () => {
    const asked = price()
    return { asked, price: asked, status: Number(random() < 0.8) }
  }
  const addDish = () => office.add('dish', { name: `菜${++serial}`, stock: 100, ...terms() })
  addDish()

  const deeds = [
    sell,
    sell,
    sell,
    (till: Till) => book(till, 'recharge', price()),
    amend('orders', 'final_amount = final_amount + 1'),
    amend('order_items', 'quantity = quantity + 1'),
    amend('payment_transactions', 'refund_amount = refund_amount + 1'),
    addDish,
    () => office.change(pick(office.rows('dish')).id, terms()),
  ]
  return (till: Till) => pick(deeds)(till)
}

/** Two tills that know the member 王, who has 100 yuan. */
async function tillsWithMember() {
  const office = await startFakeHeadOffice()
  onTestFinished(async () => void (await office.close()))
  const tills = [openTill(office), openTill(office)]
  tills[1].db.exec("UPDATE employees SET username = 'admin2'")
  const totals = {
    balancePrincipal: 100,
    balanceGift: 0,
    points: 0,
    totalConsume: 0,
    visitCount: 0,
  }
  const createdAt = '2026-01-01 09:00:00'
  office.add('member', { phone: '13800000001', name: '王', balance: 100, ...totals, createdAt })
  const synchronise = async (...some: Till[]) => {
    for (const { sync } of some) {
      office.advance(60)
      await sync.syncCycle()
    }
  }
  await synchronise(...tills)
  return { office, tills, synchronise }
}

const recharge = ({ db }: Till, amount: number) =>
  db.exec(`UPDATE members SET balance = balance + ${amount}`)

const lost = ({ sync }: Till) =>
  sync.getFailures().flatMap(({ reason, note }) => (note ? [reason.match(/¥[\d.,]+/g)] : []))

test.each([
  ['SERVER_WINS', 50, [['¥400.00', '¥150.00']], 400],
  ['CLIENT_WINS', 50, [['¥150.00', '¥400.00']], 150],
  ['SERVER_WINS', 300, [['¥400.00']], 400],
  ['CLIENT_WINS', 300, [['¥400.00']], 400],
])(
  'of two recharges within a cycle the lost one is named (%s, ¥300 and ¥%i)',
  async (strategy, amount, named, balance) => {
    const { tills, synchronise } = await tillsWithMember()
    const [first, second] = tills
    second.sync.config.set('conflictStrategy', strategy)
    recharge(first, 300)
    recharge(second, amount)
    await synchronise(first, second)
    expect(tills.map(lost)).toEqual([[], named])
    const [note, ...others] = second.sync.getFailures().flatMap((failure) => failure.note ?? [])
    expect(others).toEqual([])
    second.sync.closeNote(note)
    expect(second.sync.getStatus().hasFailures).toBe(false)
    await synchronise(first, second, first, second)
    expect(tills.flatMap(lost)).toEqual([])
    expect(tills.map(({ row }) => row('SELECT balance FROM members'))).toEqual([
      { balance },
      { balance },
    ])
  },
)

const restart = (office: FakeHeadOffice, { db }: Till) =>
  openTill(office, openConnection(db.serialize()))

test.each([
  ['an outage', 'SERVER_WINS', ['¥300.00', '¥90.00'], 300],
  ['an outage', 'CLIENT_WINS', ['¥90.00', '¥300.00'], 90],
  ['an outage and a restart', 'SERVER_WINS', ['¥300.00', '¥90.00'], 300],
])(
  'after %s %s decides too, and the lost recharge is named',
  async (event, strategy, named, balance) => {
    const { office, tills, synchronise } = await tillsWithMember()
    let [first] = tills
    const [, second] = tills
    first.sync.config.set('conflictStrategy', strategy)
    recharge(first, -10)
    office.rules.trouble = () => ({ drop: true })
    await synchronise(first)
    office.rules.trouble = undefined
    if (event.endsWith('restart')) tills[0] = first = restart(office, first)
    recharge(second, 200)
    await synchronise(second, first, first, second)
    expect(tills.map(lost)).toEqual([[named], []])
    expect(tills.map(({ row }) => row('SELECT balance FROM members'))).toEqual([
      { balance },
      { balance },
    ])
  },
)

test('whoever is registered at both tills keeps what he paid in at one, and is named', async () => {
  const { tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  first.db.exec("INSERT INTO members (phone, balance) VALUES ('138', 300), ('139', 0)")
  await synchronise(first)
  second.db.exec("INSERT INTO members (phone) VALUES ('138'), ('139')")
  await synchronise(second, first)
  for (const { rows } of tills)
    expect(rows('SELECT balance FROM members WHERE id > 1 ORDER BY phone')).toEqual([
      { balance: 300 },
      { balance: 0 },
    ])
  expect(tills.map(lost)).toEqual([[], [['¥300.00', '¥0.00']]])
})

test.each([
  ['SERVER_WINS', 400],
  ['CLIENT_WINS', 100],
])(
  'whoever registers somebody undoes nothing that the other till has done (%s)',
  async (strategy, balance) => {
    const { office, tills, synchronise } = await tillsWithMember()
    const [first, second] = tills
    second.sync.config.set('conflictStrategy', strategy)
    office.add('dish', { name: '米饭', price: 2, stock: 100 })
    await synchronise(...tills)
    recharge(first, 300)
    first.db.exec('UPDATE dishes SET stock = stock - 50')
    second.db.exec(`UPDATE dishes SET stock = stock - 1;
      UPDATE members SET remark = '不吃辣';
      INSERT INTO members (phone) VALUES ('138')`)
    await synchronise(first, second, second, first)
    for (const { rows } of tills) {
      expect(rows('SELECT balance FROM members ORDER BY id')).toEqual([{ balance }, { balance: 0 }])
      expect(rows('SELECT stock FROM dishes')).toEqual([{ stock: 50 }])
    }
  },
)

test('what the other till has booked for a member stays, though his cloud id has not come back', async () => {
  const { tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  const setBalance = ({ db }: Till, balance: number) =>
    db.exec(`UPDATE members SET balance = ${balance} WHERE phone = '138'`)
  first.db.exec("INSERT INTO members (phone) VALUES ('138')")
  await first.sync.push()
  await synchronise(second)
  setBalance(second, 300)
  setBalance(first, 5)
  await synchronise(second, first, second)
  for (const { row } of tills)
    expect(row("SELECT balance FROM members WHERE phone = '138'")).toEqual({ balance: 300 })
  expect(tills.map(lost)).toEqual([[['¥300.00', '¥5.00']], []])
})

test('while nobody can say whom the other till has registered, only the new members wait', async () => {
  const { office, tills, synchronise } = await tillsWithMember()
  const [{ db, sync }] = tills
  const { sentLedger } = sync.config
  recharge(tills[0], 300)
  db.exec(`INSERT INTO members (phone) VALUES ('138');
    INSERT INTO member_transactions (member_id, type, amount) VALUES (1, 'recharge', 300)`)
  const balances = () => office.rows('member').map(({ data }) => data.balance)
  office.rules.trouble = ({ name }) => (name === 'pull' ? { drop: true } : undefined)
  expect(await sync.push()).toMatchObject({ success: false })
  expect(balances()).toEqual([400])
  expect(sync.config.sentLedger).toBe(sentLedger)

  office.rules.trouble = undefined
  await synchronise(tills[0])
  expect(balances()).toEqual([400, 0])
})

test.each([
  ['after it has heard', 191, []],
  ['before it has heard', 91, [['¥91.00', '¥201.00']]],
  ['while no pull gets through', 91, [['¥91.00', '¥201.00']]],
])(
  'a member deleted at head office pays in at one till, and spends at the other %s',
  async (when, balance, named) => {
    const { office, tills, synchronise } = await tillsWithMember()
    const [first, second] = tills
    recharge(first, 1)
    await synchronise(first, second)
    for (const { db } of tills) db.exec("INSERT INTO orders (order_no, member_id) VALUES ('A', 1)")
    office.remove(office.rows('member')[0].id)
    await synchronise(first, second)

    recharge(first, 100)
    first.db.exec(
      "INSERT INTO member_transactions (member_id, type, amount) VALUES (1, 'recharge', 100)",
    )
    await synchronise(first)
    if (when === 'after it has heard') await synchronise(second)
    recharge(second, -10)
    if (when === 'while no pull gets through') {
      office.rules.trouble = ({ name }) => (name === 'pull' ? { drop: true } : undefined)
      await synchronise(second)
      office.rules.trouble = undefined
    }
    await synchronise(second, first, second)
    for (const { row } of tills)
      expect(row('SELECT m.balance, amount FROM members m, member_transactions')).toEqual({
        balance,
        amount: 100,
      })
    expect(tills.map(lost)).toEqual([[], named])
  },
)

test('a deleted member who is registered anew has new totals, and the till that kept him names the old', async () => {
  const { office, tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  second.db.exec("INSERT INTO orders (order_no, member_id) VALUES ('A', 1)")
  office.remove(office.rows('member')[0].id)
  await synchronise(first, second)
  first.db.exec("INSERT INTO members (phone, balance) VALUES ('13800000001', 30)")
  await synchronise(first, second)
  expect(second.row('SELECT balance FROM members')).toEqual({ balance: 30 })
  expect(tills.map(lost)).toEqual([[], [['¥30.00', '¥100.00']]])
})

test('a total that the other till comes back to is still its own change', async () => {
  const { tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  for (const { sync } of tills) sync.config.set('conflictStrategy', 'CLIENT_WINS')
  recharge(first, 100)
  await synchronise(first, second)
  recharge(first, 300)
  await synchronise(first, second)
  recharge(second, -300)
  recharge(first, 50)
  await synchronise(second, first, first, second)
  expect(tills.map(({ row }) => row('SELECT balance FROM members'))).toEqual([
    { balance: 550 },
    { balance: 550 },
  ])
  expect(tills.map(lost)).toEqual([[['¥550.00', '¥200.00']], []])
})

test('each lost change has its own note, and two that are not of money have none', async () => {
  const { tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  first.db.exec("UPDATE members SET name = '王芳'")
  second.db.exec("UPDATE members SET remark = '不吃辣'")
  await synchronise(first, second, first)
  expect(tills.flatMap(lost)).toEqual([])
  for (const amount of [300, 20]) {
    recharge(first, amount)
    recharge(second, 50)
    await synchronise(first, second, first)
  }
  expect(tills.flatMap(lost)).toHaveLength(2)
})

test('one recharge after another loses nothing, also on a bad line', async () => {
  const { office, tills, synchronise } = await tillsWithMember()
  const [first, second] = tills
  recharge(first, 300)
  await first.sync.push()
  recharge(first, 20)
  await first.sync.push()
  recharge(first, 1)
  await first.sync.pull()
  office.plan('push', { drop: true, carriedOut: true })
  await first.sync.push()
  recharge(first, 1)
  await synchronise(first, first, second)
  recharge(second, 8)
  await synchronise(second, first, second)
  expect(tills.map(lost)).toEqual([[], []])
  expect(first.row('SELECT balance FROM members')).toEqual({ balance: 430 })
})

test.each(['was lost', 'came'])(
  "what is paid in offline after a restart stays, where the last push's answer %s",
  async (answer) => {
    const { office, tills, synchronise } = await tillsWithMember()
    const [first] = tills
    recharge(first, 10)
    if (answer === 'was lost') office.plan('push', { drop: true, carriedOut: true })
    office.rules.trouble = ({ name }) => (name === 'push' ? undefined : { drop: true })
    await first.sync.push()
    const restarted = restart(office, first)
    office.rules.trouble = () => ({ drop: true })
    for (let cycle = 0; cycle < 6; cycle++) {
      recharge(restarted, 10)
      await synchronise(restarted)
    }
    office.rules.trouble = undefined
    await synchronise(restarted)
    expect(restarted.sync.getStatus().hasFailures).toBe(false)
    await synchronise(restarted)
    expect(restarted.row('SELECT balance FROM members')).toEqual({ balance: 170 })
    expect(office.rows('member').map(({ data }) => data.balance)).toEqual([170])
    expect(lost(restarted)).toEqual([])
  },
)

test('what was paid in before a restart stays, though head office has changed the level since', async () => {
  const { office, tills, synchronise } = await tillsWithMember()
  recharge(tills[0], 50)
  office.rules.trouble = () => ({ drop: true })
  await synchronise(tills[0])
  office.rules.trouble = undefined
  const restarted = restart(office, tills[0])
  office.change(office.rows('member')[0].id, { level: '金卡' })
  await synchronise(restarted, restarted)
  expect(restarted.row('SELECT balance FROM members')).toEqual({ balance: 150 })
  expect(lost(restarted)).toEqual([])
})

const sorted = (rows: unknown[][]) => rows.map((row) => row.join(' ')).sort()

test.each([1, 2, 3])(
  'two tills lose and double nothing on a bad line (seed %i)',
  async (seed) => {
    const random = seededRandom(seed)
    const office = await startFakeHeadOffice()
    onTestFinished(async () => void (await office.close()))
    const tills = [openTill(office), openTill(office)]
    tills[1].db.exec("UPDATE employees SET username = 'admin2'")
    const act = trade(office, random)
    office.rules.pageSize = 7

    /** Business goes on while a request is out, and now and then the till dies at that moment. */
    async function synchronise(index: number) {
      const till = tills[index]
      let restarted: Till | undefined
      const isBadDay = random() < 0.25
      office.rules.trouble = ({ name }) => {
        if (restarted) return { status: 400 }
        if (random() < 0.5) act(till)
        if (name === 'push' && random() < 0.15) {
          const file = till.db.serialize()
          till.db.close()
          restarted = tills[index] = openTill(office, openConnection(file))
          return { status: 400, carriedOut: random() < 0.5 }
        }
        if (random() < (isBadDay ? 0.9 : 0.15))
          return troubles[Math.floor(random() * troubles.length)]
      }
      if (random() < 0.3) await till.sync.pull()
      await till.sync.syncCycle()
    }

    for (let step = 0; step < STEPS; step++) {
      const index = Math.floor(random() * 2)
      office.advance(Math.floor(random() * 8))
      if (random() < 0.2) await synchronise(index)
      else act(tills[index])
    }

    office.rules.trouble = undefined
    for (let round = 0, pushes = -1; pushes !== office.received('push').length; round++) {
      expect(round).toBeLessThan(10)
      pushes = office.received('push').length
      for (const till of tills) {
        office.advance(60)
        await till.sync.syncCycle()
      }
    }

    const local = (sql: string, from = tills) =>
      sorted(from.flatMap((till) => till.rows(sql).map(Object.values)))
    const held = (type: string, columns: (data: Fields, id: string) => unknown[]) =>
      sorted(office.rows(type).map(({ data, id }) => columns(data, id)))
    const orders = held('order', (order) => [
      order.orderNo,
      order.finalAmount,
      (order.items as Fields[]).map((line) => line.quantity),
    ])
    expect(orders.length).toBeGreaterThan(50)
    expect(orders).toEqual(
      local(
        'SELECT o.order_no, final_amount, quantity FROM orders o JOIN order_items ON order_id = o.id',
      ),
    )
    expect(
      held('payment_record', (payment) => [payment.orderNo, payment.amount, payment.refundAmount]),
    ).toEqual(local('SELECT order_no, amount, refund_amount FROM payment_transactions'))
    const phones = new Map(office.rows('member').map(({ id, data }) => [id, data.phone]))
    const ledger = held('member_transaction', (entry) => [
      entry.remark,
      entry.amount,
      phones.get(String(entry.memberId)),
    ])
    expect(new Set(ledger).size).toBe(ledger.length)

    for (const till of tills) {
      expect(
        local(
          'SELECT t.remark, amount, phone FROM member_transactions t JOIN members m ON m.id = member_id',
          [till],
        ),
      ).toEqual(ledger)
      expect(local('SELECT phone, balance FROM members', [till])).toEqual(
        held('member', ({ phone, balance }) => [phone, balance]),
      )
      expect(local('SELECT id, name, price, status FROM dishes', [till])).toEqual(
        held('dish', (dish, id) => [id, dish.name, dish.asked, dish.status]),
      )
      expect(new Set(pushedTypes.flatMap(tablesOf).flatMap(till.marks))).toEqual(new Set([0]))
      expect(till.reasons()).toEqual([])
    }
  },
  60_000,
)
