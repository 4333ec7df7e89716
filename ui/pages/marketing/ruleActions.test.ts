import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { Connection } from '@/host/db/connection'
import { openPageBridge } from '@/testing/pageBridge'
import { dbQuery } from '@/ui/core/database'
import { useUserStore } from '@/ui/core/staff/user'
import { readRules, type RuleKind } from '@/ui/lib/marketing/rules'
import {
  changeStatus,
  deleteOrDisableRule,
  grantCouponToMembers,
  storeRule,
  type Grant,
} from './ruleActions'

const told = vi.hoisted(() => [] as string[])
const question = vi.hoisted(() => ({ meanwhile: () => {} }))
vi.mock('element-plus', () => {
  const tell = (text: string) => void told.push(text)
  return {
    ElMessage: { success: tell, warning: tell, error: tell },
    ElMessageBox: { confirm: async () => question.meanwhile() },
  }
})

const id = '9007199254740993'
let db: Connection
const values = (sql: string) =>
  db
    .prepare(sql)
    .all()
    .map((row) => Object.values(row)[0])
const rule = async (kind: RuleKind) => (await readRules(dbQuery, kind))[0]
const noReload = () => {}

const signIn = (role: string) =>
  useUserStore().setUser({ id: 1, username: 'u', name: '张', role, permissions: [] })

const held = (memberId: number, status = 0, until = 'NULL') =>
  `INSERT INTO member_coupons (member_id, coupon_id, status, expire_at)
   VALUES (${memberId}, ${id}, ${status}, ${until});`
const attributed = (type: string) =>
  `INSERT INTO order_activities (order_no, activity_type, activity_id) VALUES ('N', '${type}', ${id});`

beforeEach(() => {
  db = openPageBridge()
  db.exec(`
    DELETE FROM coupons;
    INSERT INTO coupons (id, name, type, discount_value, valid_days) VALUES (${id}, '五元券', 'cash', 5, 30);
    INSERT INTO recharge_gifts (id, recharge_amount, gift_type) VALUES (${id}, 100, 'cash');
    INSERT INTO time_discounts (id, name, discount_rate) VALUES (${id}, '午市', 0.8);
    INSERT INTO members (id, phone, level_id, status) VALUES
      (1, '13800000001', 1, 1), (2, '13800000002', 1, 1), (3, '13800000003', 2, 1), (4, '4', 1, 0)`)
  signIn('老板')
  told.length = 0
  question.meanwhile = () => {}
})
afterEach(() => void vi.unstubAllGlobals())

const giving = (until = 'NULL') =>
  `INSERT INTO full_gift_activities (name, condition_amount, gift_type, gift_value, end_date)
   VALUES ('满百送券', 100, 'coupon', '{"coupon_id":"${id}"}', ${until});`

const offering = (until: string) =>
  `INSERT INTO points_exchange_items (name, type, type_id, points_required, end_date)
   VALUES ('换券', 'coupon', ${id}, 100, ${until});`

test.each<[RuleKind, string, string, number | undefined]>([
  ['coupons', '', '删除成功', undefined],
  ['coupons', held(1, 1), '已停用该券（已发放的券不受影响）', 0],
  ['coupons', 'UPDATE coupons SET server_id = id', '该记录由总部下发', 1],
  ['coupons', "UPDATE coupons SET name = '充值赠送抵扣券'", '储值赠送的抵扣券', 1],
  ['coupons', giving(), '满赠活动「满百送券」', 1],
  ['coupons', giving("'2020-01-01'"), '删除成功', undefined],
  ['coupons', `${giving()} UPDATE full_gift_activities SET status = 0`, '删除成功', undefined],
  ['coupons', offering('NULL'), '积分兑换「换券」', 1],
  ['coupons', offering("'2020-01-01'"), '删除成功', undefined],
  ['coupons', giving() + held(1), '已停用该券', 0],
  ['timediscount', attributed('fullreduce'), '删除成功', undefined],
  ['timediscount', attributed('timediscount'), '已停用该限时折扣（历史记录保留）', 0],
  ['timediscount', 'DROP TABLE order_activities', '删除失败：no such table', 1],
  ['recharge', '', '已停用该储值赠送规则（历史记录保留）', 0],
  ['recharge', 'UPDATE recharge_gifts SET status = 0', '删除成功', undefined],
])('deleting from %s after "%s" says %s', async (kind, before, text, status) => {
  db.exec(before)
  await deleteOrDisableRule(kind, await rule(kind), noReload)
  expect(told).toEqual([expect.stringContaining(text)])
  expect((await rule(kind))?.status).toBe(status)
})

test('a coupon that is issued while the question stands keeps its template', async () => {
  const reload = vi.fn()
  question.meanwhile = () => db.exec(held(1))
  await deleteOrDisableRule('coupons', await rule('coupons'), reload)
  expect(told).toEqual([expect.stringMatching(/^删除失败/)])
  expect(values('SELECT member_id FROM member_coupons')).toEqual([1])
  expect(reload).toHaveBeenCalled()
})

test("head office's rule can be switched, but only with the right, and no deleted one", async () => {
  db.exec('UPDATE time_discounts SET server_id = id')
  const listed = await rule('timediscount')
  await changeStatus('timediscount', listed, false, noReload)
  signIn('收银员')
  await changeStatus('timediscount', listed, true, noReload)
  expect(values('SELECT status FROM time_discounts')).toEqual([0])

  signIn('老板')
  db.exec('DELETE FROM time_discounts')
  await changeStatus('timediscount', listed, true, noReload)
  await storeRule('timediscount', id, { name: '晚市' })
  expect(told).toEqual([
    '状态更新成功',
    '您没有"营销管理"权限，请联系管理员',
    '状态更新失败：记录不存在或已删除',
    '更新失败：记录不存在或已删除',
  ])
})

test.each([
  ['', '老板', '该活动赠送的优惠券已删除，请重新选择后再启用'],
  [', server_id = 5', '老板', '该活动赠送的优惠券已删除，请由总部重新选择后再启用'],
  ['', '收银员', '您没有"营销管理"权限，请联系管理员'],
])('a gift%s without its coupon is not switched on by a %s', async (change, role, text) => {
  db.exec(`${giving()} UPDATE full_gift_activities SET status = 0${change}; DELETE FROM coupons`)
  signIn(role)
  await changeStatus('fullgift', await rule('fullgift'), true, noReload)
  expect(told).toEqual([text])
  expect(values('SELECT status FROM full_gift_activities')).toEqual([0])
})

describe('issuing a coupon', () => {
  const grant = (to: Partial<Grant>) =>
    grantCouponToMembers(id, { grantType: 'all', memberPhone: '', levelId: null, ...to })
  const given = () => values('SELECT member_id FROM member_coupons WHERE coupon_no IS NOT NULL')
  const single = { grantType: 'single', memberPhone: '13800000001' } as const

  test.each<[Partial<Grant>, string, number[], string]>([
    [{ levelId: 2 }, '', [1, 2, 3], '成功发放 3 张优惠券'],
    [
      {},
      held(1) + held(2, 1) + held(3, 0, "'2020-01-01 00:00:00'"),
      [2, 3],
      '成功发放 2 张优惠券（1 名会员已持有未使用券，已跳过）',
    ],
    [{ grantType: 'level', levelId: 1 }, '', [1, 2], '成功发放 2 张优惠券'],
    [{ grantType: 'level', levelId: 3 }, '', [], '没有符合条件的会员'],
    [single, '', [1], '成功发放 1 张优惠券'],
    [single, held(1), [], '所选会员均已持有该券（未使用），无需重复发放'],
    [single, 'UPDATE members SET status = 0', [], '请先搜索并选择会员'],
    [{}, 'UPDATE coupons SET status = 0', [], '该优惠券已停用，不可再发放'],
    [{}, 'UPDATE coupons SET valid_days = NULL', [], '该优惠券未设置有效期，不可发放'],
  ])('to %j after "%s" reaches %j', async (to, before, members, text) => {
    db.exec(before)
    await grant(to)
    expect([given(), told]).toEqual([members, [text]])
  })

  test.each([held(2), 'UPDATE coupons SET status = 0'])(
    'gives nothing when another window was quicker: %s',
    async (change) => {
      const { transaction } = window.mensaro.db
      vi.spyOn(window.mensaro.db, 'transaction').mockImplementationOnce((list) => {
        db.exec(change)
        return transaction(list)
      })
      await grant({})
      expect([given(), told]).toEqual([[], [expect.stringMatching(/^发放失败：/)]])
    },
  )

  test('counts and numbers thousands, each once', async () => {
    db.exec(`WITH RECURSIVE n(i) AS (SELECT 10 UNION ALL SELECT i + 1 FROM n WHERE i < 5009)
             INSERT INTO members (id, phone) SELECT ${id} + i, i FROM n; ${held(1)}`)
    await grant({})
    expect(told).toEqual(['成功发放 5002 张优惠券（1 名会员已持有未使用券，已跳过）'])
    expect(given()).toHaveLength(5002)
  })
})
