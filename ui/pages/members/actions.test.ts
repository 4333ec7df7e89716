/*
 * Tests the member actions against a real database connection opened anew for each test, with only
 * the message boxes replaced. Each test prepares rows by SQL, calls an action as a page would, and
 * then checks two things: the texts collected in told and the rows left in the tables. Two hooks
 * bring in trouble: question.meanwhile changes data while a question is open, and loseAnswer
 * stands for a reply that never arrives. Much of the file is about money and gifts not being
 * booked twice in such cases.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { loseAnswer, openPageBridge } from '@/testing/pageBridge'
import { hearWarnings } from '@/testing/warnings'
import { dbQuery } from '@/ui/core/database'
import { useUserStore } from '@/ui/core/staff/user'
import type { BatchCoupon } from '@/ui/lib/members/couponGrants'
import { levelOf, readLevels } from '@/ui/lib/members/levels'
import type { MemberGift } from '@/ui/lib/members/memberGifts'
import type { Member } from '@/ui/lib/members/memberList'
import { loadExchangeItems } from '@/ui/lib/members/pointsExchange'
import { batchChangeLevel, batchIssueCoupons } from './batchActions'
import { createMember, deactivateMember, markGiftUsed, updateMember } from './memberActions'
import {
  exchangePointsItem,
  submitBalanceRefund,
  submitRecharge,
  type Attempt,
} from './moneyActions'
import { getRowActions, mayAct } from './rowActions'

/**
 * Vitest moves vi.mock above the imports, so what its factory uses has to be hoisted as well, or
 * it would not exist yet.
 */
const told = vi.hoisted(() => [] as string[])
/**
 * Runs when a confirmation is asked, which puts a change between the data an action was given and
 * its write.
 */
const question = vi.hoisted(() => ({ meanwhile: () => {} }))
vi.mock('element-plus', () => {
  // Success, warning, error and alert all land in one list, so the tests see the texts and their
  // order but not the kind of message.
  const tell = async (text: string) => void told.push(text)
  return {
    ElMessage: { success: tell, warning: tell, error: tell },
    ElMessageBox: { alert: tell, confirm: async () => question.meanwhile() },
  }
})

hearWarnings((message) => told.push(message))

let db: Connection
const all = <Row>(table: string) => db.prepare(`SELECT * FROM ${table}`).all<Row>()
/**
 * Reads the row afresh at each call. A test that needs an outdated row keeps an earlier result,
 * mostly under the name listed.
 */
const member = () => all<Member>('members')[0]
const noReload = () => {}

const signIn = (role: string, permissions: string[] = []) =>
  useUserStore().setUser({ id: 1, username: 'u', name: '张', role, permissions })

beforeEach(() => {
  // The coupon's id lies above 9007199254740991, the largest integer that a JavaScript number
  // counts safely, so ids of that size are covered too.
  db = openPageBridge()
  db.exec(`INSERT INTO members (id, phone, name, level_id) VALUES (1, '13800000001', '王芳', 1);
           INSERT INTO coupons (id, name, type) VALUES (9007199254740994, '总部券', 'cash')`)
  signIn('老板')
  // Cleared after the sign-in, so that nothing told during the preparation counts in a test.
  told.length = 0
  question.meanwhile = () => {}
})
afterEach(() => void vi.unstubAllGlobals())

const recharge = {
  amount: 100,
  payMethod: '现金',
  giftAmount: 0,
  giftPoints: 0,
  remark: '',
} as const
const refund = {
  amount: 100,
  reason: '充值失误',
  remark: '充错了账户',
  refundMethod: '现金',
} as const

// Both start from a balance of 100. The first call is booked although its answer is lost, which
// gives 100 + 100 = 200 for the recharge and 100 - 100 = 0 for the refund; the second call must
// not change that.
test.each([
  ['充值', 200, (attempt: Attempt, row: Member) => submitRecharge(attempt, row, recharge, null)],
  ['退款', 0, (attempt: Attempt, row: Member) => submitBalanceRefund(attempt, row, refund)],
])('a second %s after a lost answer books nothing', async (name, balance, submit) => {
  db.exec('UPDATE members SET balance = 100, balance_principal = 100')
  // Both calls share the attempt object, by which the second is recognised as the same booking. A
  // new object would make it a new one.
  const [attempt, listed] = [{}, member()]
  loseAnswer()
  await submit(attempt, listed)
  expect(await submit(attempt, listed)).toBe(false)
  expect(told).toEqual([`${name}失败：连接已断开`, `${name}失败：本笔可能已入账，请查看交易记录`])
  expect(member().balance).toBe(balance)
  expect(all('payment_transactions')).toHaveLength(1)
})

// The row passed in shows 5.1 of gift money, but 25.1 is there by the time the question is
// answered, so the refund is refused. Tried again with a fresh row, it takes 100 of principal and
// voids the whole gift: 325.1 - 100 - 25.1 = 200.
test('a refund voids no gift money that was not shown', async () => {
  db.exec('UPDATE members SET balance = 105.1, balance_principal = 100, balance_gift = 5.1')
  question.meanwhile = () =>
    db.exec('UPDATE members SET balance = 325.1, balance_principal = 300, balance_gift = 25.1')
  expect(await submitBalanceRefund({}, member(), refund)).toBe(false)
  expect(told).toEqual([expect.stringContaining('请刷新后重试')])
  question.meanwhile = () => {}
  expect(await submitBalanceRefund({}, member(), refund)).toBe(true)
  expect(member()).toMatchObject({ balance: 200, balance_gift: 0 })
})

// One attempt object serves all three calls. After a known success it can book again; after a lost
// answer it cannot. Two exchanges at 50 points therefore leave 100 of 200.
test('an item can be exchanged twice, but not by a second try after a lost answer', async () => {
  db.exec(`UPDATE members SET points = 200; DELETE FROM points_exchange_items;
           INSERT INTO points_exchange_items (name, type, points_required) VALUES ('杯子', 'gift', 50)`)
  const [attempt, [item]] = [{}, (await loadExchangeItems(dbQuery, 1)).items]
  const exchange = () => exchangePointsItem(attempt, member(), item, noReload)
  await exchange()
  loseAnswer()
  await exchange()
  await exchange()
  // The first message, from the exchange that went well, is dropped before comparing.
  expect(told.slice(1)).toEqual(['连接已断开', '本笔可能已入账，请查看交易记录'])
  expect(member().points).toBe(100)
  expect(all('member_gifts')).toHaveLength(2)
})

// A clear refusal, unlike a lost answer, leaves the attempt usable, so the second call with the
// same object goes through. The coupon of the rule is then named in a message of its own.
test('a recharge that was refused can be tried again, and names a coupon that is owed', async () => {
  const rule = {
    id: 1,
    recharge_amount: 1,
    gift_type: 'coupon',
    gift_value: '{"couponName":"茶券"}',
  }
  const attempt = {}
  db.exec('UPDATE members SET status = 0')
  await submitRecharge(attempt, member(), recharge, rule)
  db.exec('UPDATE members SET status = 1')
  await submitRecharge(attempt, member(), { ...recharge, giftAmount: 10_000 }, rule)
  expect(told).toEqual([
    '充值失败：会员不存在或已注销，无法充值',
    '充值成功',
    expect.stringContaining('「茶券」'),
  ])
  // The pattern expects exactly one entry, so the refused try must leave none. It also wants the
  // gift amount written as 10000, without separators.
  expect(all('operation_logs')).toMatchObject([
    { employee_id: 1, type: 'fund', details: expect.stringMatching(/王芳.*10000.*茶券/) },
  ])
})

// The cashier holds one right only. The menu leaves out what he may not do, and calling the
// actions directly is refused too, with the row unchanged.
test('rights decide what a row offers, and are asked again', async () => {
  signIn('收银员', ['balance_recharge'])
  expect(getRowActions().map(({ key }) => key)).toEqual(['detail', 'recharge', 'gifts', 'records'])
  db.exec('UPDATE members SET balance = 100, balance_principal = 100')
  expect([
    mayAct('deactivate'),
    await submitBalanceRefund({}, member(), refund),
    await batchChangeLevel([member()], (await readLevels(dbQuery))[1]),
  ]).toEqual([false, false, false])
  expect(member()).toMatchObject({ balance: 100, level_id: 1 })
})

describe('the member form', () => {
  const fields = { phone: '13800000001', name: '王小芳', birthday: null, level_id: 1 }

  // Closing the account frees its number, so the same phone can be registered again. The new row
  // has no level chosen and gets the first one.
  test('refuses a number in use, until its account is closed', async () => {
    await createMember(fields, false)
    await deactivateMember(member(), noReload)
    await createMember({ ...fields, level_id: null }, true)
    expect(told).toEqual(['该手机号已被其他会员使用', '会员已注销', '注册成功'])
    expect(all('members')[1]).toMatchObject({ level_id: 1, level: '普通会员', status: 1 })
  })

  // The form was opened at level 1 and still says 1, while the member has reached level 3. An
  // unchanged level in the form must not overwrite the newer one, though the name is saved.
  test('keeps a level that was reached meanwhile, and revives no closed account', async () => {
    const listed = member()
    db.exec('UPDATE members SET level_id = 3')
    await updateMember(listed, fields)
    expect(member()).toMatchObject({ name: '王小芳', level_id: 3 })
    await deactivateMember(member(), noReload)
    // The outdated row still looks open, so only the write itself can notice that the account is
    // closed.
    await updateMember(listed, fields)
    expect(told.at(-1)).toBe('操作失败：记录不存在或已删除')
    expect(member().name).toBe('已注销会员')
  })

  // Level 3 is sent along but dropped: the existing member stays at 1 and the new one starts at 1.
  test('gives no level to choose without the right to it', async () => {
    signIn('收银员', ['member_create', 'member_edit'])
    const highest = { ...fields, level_id: 3 }
    await updateMember(member(), highest)
    await createMember({ ...highest, phone: '13800000002' }, false)
    expect(all('members')).toMatchObject([{ name: '王小芳', level_id: 1 }, { level_id: 1 }])
  })

  // The id goes before the name, as in the first case, where the name belongs to level 3. Without
  // an id the name decides, and an unknown name finds no level.
  test.each([
    [{ level_id: 2, level: '金卡会员' }, 2],
    [{ level_id: null, level: '金卡会员' }, 3],
    [{ level_id: null, level: '黑卡' }, undefined],
  ])('takes %j for level %s', async (stored, id) => {
    expect(levelOf(stored, await readLevels(dbQuery))?.id).toBe(id)
  })
})

/**
 * The expiry is put into the statement as SQL, so a caller passes NULL or a literal with its own
 * quotes.
 */
const coupon = (status: number, until: string) =>
  `INSERT INTO member_coupons (member_id, coupon_id, status, expire_at)
   VALUES (1, 9007199254740994, ${status}, ${until})`
const gift = `INSERT INTO member_gifts (member_id, gift_type, gift_name) VALUES (1, 'item', '杯子')`

// The last number is the status expected afterwards: 1 for still open, 0 for closed. A debt of -1
// gets past the asset check and is stopped by the write. Used or expired coupons do not block, nor
// does the tiny remainder of 0.1 + 0.2 - 0.3, which is not exactly zero in floating point.
test.each([
  ['UPDATE members SET balance = 0.01', '账户余额 ¥0.01 未清退', 1],
  ['UPDATE members SET balance = -1', '注销失败: 注销失败（会员已注销或账户仍有余额）', 1],
  [coupon(0, 'NULL'), '有效优惠券 1 张未使用', 1],
  [gift, '未核销赠品 1 份', 1],
  ['DROP TABLE member_gifts', '校验会员资产失败，请重试', 1],
  [`${coupon(1, 'NULL')}; ${coupon(0, "'2020-01-01 00:00:00'")}`, '会员已注销', 0],
  ['UPDATE members SET balance = 0.1 + 0.2 - 0.3', '会员已注销', 0],
  ['UPDATE members SET balance = NULL', '会员已注销', 0],
])('closing an account after %s says %s', async (change, text, status) => {
  // Taken before the change, so the action can learn of the assets only by asking the database.
  const listed = member()
  db.exec(change)
  await deactivateMember(listed, noReload)
  expect(told).toEqual([expect.stringContaining(text)])
  expect(member()).toMatchObject({ status })
})

// The other window's used_at must survive, which shows that the second write touched no row.
test('a gift that another window handed over first is not handed over again', async () => {
  db.exec(gift)
  question.meanwhile = () => db.exec("UPDATE member_gifts SET status = 1, used_at = 'then'")
  await markGiftUsed(all<MemberGift>('member_gifts')[0], noReload)
  expect(told).toEqual(['该赠品已被使用，请刷新后查看'])
  expect(all('member_gifts')).toMatchObject([{ used_at: 'then' }])
})

describe('a coupon for the selection', () => {
  const fields: BatchCoupon = {
    type: 'discount',
    name: '八五折',
    condition_amount: 100,
    discount_value: 8.5,
    expire_date: '2099-01-01',
  }

  // Two calls leave one template and one member coupon that points to it. The coupon also shows
  // what is copied: the condition of 100 becomes 0, and the expiry date runs to the last second of
  // its day.
  test('is given once, also at the second try after a lost answer', async () => {
    loseAnswer()
    await batchIssueCoupons([member()], fields)
    await batchIssueCoupons([member()], fields)
    const made = all<{ id: string; name: string }>('coupons').filter(
      ({ name }) => name === '八五折',
    )
    expect(made).toHaveLength(1)
    expect(all('member_coupons')).toMatchObject([
      {
        coupon_id: made[0].id,
        discount_value: 8.5,
        condition_amount: 0,
        expire_at: '2099-01-01 23:59:59',
      },
    ])
  })

  test('needs its value, without which the meal would be free', async () => {
    expect(await batchIssueCoupons([member()], { ...fields, discount_value: null })).toBe(false)
    expect(all('member_coupons')).toEqual([])
  })
})
