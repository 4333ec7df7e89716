/*
 * Carries out what staff do with marketing rules: storing, switching, deleting, and giving a
 * coupon to members. The rule functions put together texts, a write and mostly a log entry, hand
 * them to act and pass its boolean on to the caller. Deletion first counts the uses in the
 * database, and a rule in use is switched off instead. Granting goes without act: it reads the
 * coupon, counts the members, writes in one transaction and reports. No state is kept between
 * calls.
 */
import type { Id } from '@/common/id'
import { localNow } from '@/common/time'
import { act, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery, dbTransaction } from '@/ui/core/database'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { headOfficeOnly } from '@/ui/lib/headOffice'
import {
  countUses,
  deleteUnusedRule,
  giverOf,
  isActivityKind,
  saveRule,
  switchRule,
  type Rule,
  type RuleKind,
} from '@/ui/lib/marketing/rules'
import { countTargets, grantObstacle, grantStatements } from '@/ui/lib/members/couponGrants'
import { isVoucherTemplate, readCouponTemplate } from '@/ui/lib/members/coupons'
import { buildMemberFilter, phoneFilter } from '@/ui/lib/members/memberList'
import { noSuchRow, type SqlRow } from '@/ui/lib/sql'
import { kindNames } from './kinds'

type Reload = () => unknown

const logged = entriesOf('营销管理')

/**
 * A recharge rule has no name, so its amount identifies it: 100 gives "储值¥100的赠送规则".
 */
const displayName = (rule: Rule) =>
  'name' in rule ? rule.name : `储值¥${rule.recharge_amount}的赠送规则`

export const mayManage = () => checkPermission('manage_marketing')

/**
 * The right is asked first, so a person without it never gets the head office message. A rule with
 * a server_id is then refused, and the refusal counts as false.
 */
export const mayChange = async (rule: Rule): Promise<boolean> =>
  (await mayManage()) && (!rule.server_id || refuse(headOfficeOnly))

/** Without an id it adds a rule. */
export function storeRule(kind: RuleKind, id: Id | undefined, row: SqlRow): Promise<boolean> {
  const verb = id !== undefined ? '更新' : isActivityKind(kind) ? '创建' : '添加'
  return act({
    write: saveRule(kind, id, row, localNow()),
    failure: `${verb}失败：`,
    success: `${verb}成功`,
  })
}

/**
 * Unlike deletion, this does not go through mayChange: a rule with a server_id can be switched
 * here, and only the wording tells that head office has to choose the coupon.
 */
export async function changeStatus(kind: RuleKind, rule: Rule, on: boolean, reload: Reload) {
  // Only a gift that is switched on keeps its coupon from being deleted.
  const lacksCoupon = on && 'gift_name' in rule && rule.gift_type === 'coupon' && !rule.gift_name
  const chooser = rule.server_id ? '由总部' : ''
  const { name } = kindNames[kind]
  const what =
    'name' in rule ? `${name}：${rule.name}` : `储值金额¥${rule.recharge_amount}的赠送规则`
  return act({
    right: 'manage_marketing',
    // As a function, the write is put off: building the argument neither refuses nor prepares the
    // switch. The status is stored as a number, 1 for on and 0 for off.
    write: () =>
      lacksCoupon
        ? refuse(`该活动赠送的优惠券已删除，请${chooser}重新选择后再启用`)
        : switchRule(kind, rule.id, Number(on)),
    failure: '状态更新失败：',
    success: '状态更新成功',
    log: logged(`修改${name}状态`, `${on ? '启用' : '停用'}${what}`),
    reload,
  })
}

/** What is asked, told and logged when a rule that is in use is disabled instead of deleted. */
function disablingTexts(kind: RuleKind, uses: number, giver?: string) {
  // Coupons need their own wording, because deleting one would take the members' holding records
  // with it. A giver that still hands out the coupon is added as a note to the question.
  if (kind === 'coupons') {
    return {
      question: {
        title: '该券已被持有，建议停用',
        text: `该券已发放给会员（共 ${uses} 条持有/核销记录），物理删除会连带删除这些记录且无法审计。建议改为「停用」：停用后不可再发放，已发放的券不受影响。是否停用？${giver ? `\n注意：${giver}仍设为发放该优惠券。` : ''}`,
        confirm: '停用该券',
      },
      success: '已停用该券（已发放的券不受影响）',
      usesText: `，持有记录 ${uses} 条`,
    }
  }
  const { label } = kindNames[kind]
  // The recharge wording names no number, and its usesText stays empty. For the other kinds, 12
  // uses appear as "12 笔" in both the question and the log.
  const reason =
    kind === 'recharge'
      ? '当前启用中，直接删除会打断充值页进行中的赠送匹配。'
      : `已被 ${uses} 笔订单命中（order_activities 归因），物理删除会导致归因悬空、活动统计断链。`
  return {
    question: {
      title: `该${label}建议停用`,
      text: `该${label}${reason}建议改为「停用」：停用后立即不再生效，历史记录保留。是否停用？`,
      confirm: '停用',
    },
    success: `已停用该${label}（历史记录保留）`,
    usesText: kind === 'recharge' ? '' : `，归因 ${uses} 笔`,
  }
}

/**
 * Runs from the cheapest check to the costliest: right and ownership, then the voucher template,
 * then the database. Only after that does it choose between disabling and deleting.
 */
export async function deleteOrDisableRule(kind: RuleKind, rule: Rule, reload: Reload) {
  if (!(await mayChange(rule))) return false
  if ('type' in rule && isVoucherTemplate(rule)) {
    return refuse('储值赠送的抵扣券按该优惠券发放，不能删除')
  }
  let uses: number
  let giver: string | undefined
  try {
    uses = await countUses(dbQuery, kind, rule.id)
    giver = kind === 'coupons' ? await giverOf(dbQuery, rule.id) : undefined
    // Only a coupon without holders is refused here. With holders it goes on to be disabled, and
    // the giver is named in the question instead.
    if (giver && !uses) return refuse(`${giver}在发放该优惠券，不能删除`)
  } catch (error) {
    return failWithError('删除失败：', error)
  }

  const { label } = kindNames[kind]
  if (uses) {
    // usesText belongs in the log entry alone, so it is taken out before the question and the
    // success text are spread into the argument of act.
    const { usesText, ...texts } = disablingTexts(kind, uses, giver)
    return act({
      ...texts,
      write: switchRule(kind, rule.id, 0),
      failure: '停用失败：',
      log: logged(`停用${label}`, `停用${label}（替代删除）：${displayName(rule)}${usesText}`),
      reload,
    })
  }
  const unused = kind === 'coupons' ? '该券从未发放' : '无订单命中记录'
  return act({
    question: { title: '警告', text: `确认删除该${label}？（${unused}，可安全删除）` },
    write: deleteUnusedRule(kind, rule.id),
    failure: '删除失败：',
    success: '删除成功',
    log: logged(`删除${label}`, `删除${label}：${displayName(rule)}`),
    reload,
  })
}

export interface Grant {
  /**
   * The type decides which other field is read: memberPhone only for "single", levelId only for
   * "level". With "all", neither matters.
   */
  grantType: 'single' | 'level' | 'all'
  memberPhone: string
  levelId: Id | null
}

const waysInLog = { single: '指定会员', level: '按等级', all: '全员' }

async function grant(couponId: Id, { grantType, memberPhone, levelId }: Grant): Promise<boolean> {
  // Read again: its face is copied for good, and the list may be old.
  const template = await readCouponTemplate(dbQuery, couponId)
  // Thrown rather than returned, so that grantCouponToMembers turns it into the same failure
  // message as a database error.
  if (!template) throw new Error(noSuchRow)
  const obstacle = grantObstacle(template)
  if (obstacle) return refuse(obstacle)

  // One instant serves both the count and the grant, so the two cannot disagree about the time.
  const at = new Date()
  const single = grantType === 'single'
  const filter = single
    ? phoneFilter(memberPhone)
    : buildMemberFilter('', grantType === 'level' ? levelId : null)
  const { targets, holders } = await countTargets(dbQuery, couponId, filter, at)
  if (!targets) return refuse(single ? '请先搜索并选择会员' : '没有符合条件的会员')
  // Members who already hold the coupon unused are left out: 10 targets with 3 holders make 7
  // coupons. If nobody is left, nothing is written.
  const count = targets - holders
  if (!count) return refuse('所选会员均已持有该券（未使用），无需重复发放')

  const reply = await dbTransaction(grantStatements(template, filter, count, at))
  if (!reply.success) throw new Error(reply.error)
  const way = `${waysInLog[grantType]}${holders ? `，跳过已持有 ${holders} 人` : ''}`
  return succeed(
    `成功发放 ${count} 张优惠券${holders ? `（${holders} 名会员已持有未使用券，已跳过）` : ''}`,
    {
      ...logged('发放优惠券', `发放「${template.name}」×${count} 张（方式：${way}）`),
      type: 'create',
    },
  )
}

export const grantCouponToMembers = (couponId: Id, to: Grant): Promise<boolean> =>
  grant(couponId, to).catch((error) => failWithError('发放失败：', error))
