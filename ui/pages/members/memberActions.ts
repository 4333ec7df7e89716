/*
 * Registers, edits and closes member accounts, changes a level, hands over gifts and exports the
 * member list. Simple changes pass a prepared write, their texts and a log entry to act. Closing
 * an account and handing over a gift depend on the current state of the database, so they read it
 * or check the number of changed rows rather than rely on the row shown on the page.
 */
import { sameId, type Id } from '@/common/id'
import { yuanText } from '@/common/money'
import { localNow } from '@/common/time'
import { act, fail, refuse, succeed } from '@/ui/core/actions'
import { dbGet, dbQuery, dbRun } from '@/ui/core/database'
import { confirmAction, showNotice } from '@/ui/core/dialogs'
import { exportList } from '@/ui/core/exportList'
import { exportMembers } from '@/ui/core/spreadsheets'
import { entriesOf } from '@/ui/core/staff/operationLog'
import { hasPermission } from '@/ui/core/staff/permissions'
import {
  buildMemberAssetCheckQuery,
  buildMemberDeactivationStatements,
  changeLevel,
  editMember,
  registerMember,
  remainingAssets,
  type MemberAssets,
  type MemberFields,
} from '@/ui/lib/members/accounts'
import type { Level } from '@/ui/lib/members/levels'
import { handOverGift, type MemberGift } from '@/ui/lib/members/memberGifts'
import { readAllMembers, type Member, type MemberFilter } from '@/ui/lib/members/memberList'

/**
 * Also used by the batch actions, so both file their entries under the same heading.
 */
export const logged = entriesOf('会员管理')

/** Without the right to choose a level, a new member gets the first one, and another keeps his. */
const withinRights = (fields: MemberFields): MemberFields =>
  hasPermission('change_level') ? fields : { ...fields, level_id: null }

export const createMember = (fields: MemberFields, quick: boolean) =>
  act({
    write: registerMember(withinRights(fields), localNow()),
    failure: '操作失败：',
    ifTaken: '该手机号已被其他会员使用',
    success: '注册成功',
    log: logged(quick ? '快速注册会员' : '新增会员', `注册会员：${fields.name}（${fields.phone}）`),
  })

/**
 * The whole listed row goes along with the new fields, so that the edit can tell what the form
 * changed. The log names the phone number from before the edit.
 */
export const updateMember = (member: Member, fields: MemberFields) =>
  act({
    write: editMember(member, withinRights(fields), localNow()),
    failure: '操作失败：',
    success: '更新成功',
    log: logged('编辑会员', `编辑会员：${fields.name}（${member.phone}）`),
  })

export async function changeMemberLevel(
  member: Member,
  levels: Level[],
  levelId: Id | null,
  reason: string,
): Promise<boolean> {
  // Choosing the level the member already has is refused like choosing none, so no change is
  // logged that changes nothing.
  if (levelId == null || sameId(levelId, member.level_id)) return refuse('请选择新的会员等级')
  const nameOf = (wanted: Id | null) => levels.find(({ id }) => sameId(id, wanted))?.name
  // The chosen level must be in the list passed in. The old one need not be: a member without a
  // known level is logged as "未知".
  if (!nameOf(levelId)) return fail('', '未找到选择的等级')
  const change = `从 ${nameOf(member.level_id) ?? '未知'} 修改为 ${nameOf(levelId)}`
  return act({
    write: changeLevel([member.id], levelId, localNow()),
    failure: '修改失败：',
    success: '会员等级修改成功',
    log: logged(
      '修改等级',
      `将会员 ${member.name ?? ''}(${member.phone}) 的等级${change}${reason && `，原因：${reason}`}`,
    ),
  })
}

const bullets = (lines: string[]) => lines.map((line) => `· ${line}`).join('\n')

/**
 * Works in two stages: assets that remain end it with a notice, and only an account without them
 * gets to the question. Points do not block; they are mentioned as lost.
 */
export async function deactivateMember(member: Member, reload: () => unknown): Promise<boolean> {
  const { id, name, phone, points, balance } = member
  const { sql, params } = buildMemberAssetCheckQuery(id, localNow())
  const { data: assets } = await dbGet<MemberAssets>(sql, params)
  // A failed query gives no data and must stop here, or it would pass for an account with nothing
  // left.
  if (!assets) return fail('', '校验会员资产失败，请重试')

  const remaining = remainingAssets(assets)
  if (remaining.length) {
    await showNotice(
      `无法注销会员 ${name || phone}：\n${bullets(remaining)}\n\n请先完成退款/消费/核销后再注销。`,
      '存在未清退资产',
      '知道了',
    )
    return false
  }

  // The line about points appears only if there are some: 120 gives "剩余 120 积分", while 0 or null
  // adds nothing.
  const consequences = [
    '注销后该会员在所有业务入口隐身，历史订单/流水保留可查',
    '手机号将被释放（可用同号重新注册）',
    ...(Number(points) > 0 ? [`剩余 ${points} 积分将一并作废（请先引导顾客兑换/消费）`] : []),
    '此操作不可逆',
  ]
  // The statements guard themselves as well: a balance of -1, which the check above lets through,
  // is refused by them.
  return act({
    question: {
      text: `确定注销会员 ${name || phone}（${phone}）吗？\n\n${bullets(consequences)}`,
      title: '注销会员',
      confirm: '确认注销',
      cancel: '再想想',
    },
    write: buildMemberDeactivationStatements(id),
    failure: '注销失败: ',
    success: '会员已注销',
    log: logged(
      '注销会员',
      `注销会员 ${name ?? ''}（${phone}，余额 ${yuanText(balance)}），历史数据保留`,
    ),
    reload,
  })
}

/**
 * A gift type without an entry gets the plain question, without the gift's name or a hint.
 */
const afterUse: Record<string, string> = {
  dish: '使用后需要在点餐时告知服务员。',
  item: '使用后需要到前台领取实物。',
}

export async function markGiftUsed(gift: MemberGift, reload: () => unknown): Promise<boolean> {
  const hint = afterUse[gift.gift_type]
  const question = hint ? `确认使用赠品"${gift.gift_name}"吗？\n${hint}` : '确认使用该赠品吗？'
  if (!(await confirmAction(question, { title: '确认使用', confirm: '确认' }))) return false
  const { sql, params } = handOverGift(gift.id, localNow())
  const reply = await dbRun(sql, params)
  if (!reply.success) return fail('使用失败：', reply.error)
  // Reloads before either message, so that the list is fresh even if the gift turns out to be used
  // already.
  await reload()
  // No changed row means that the gift was used between its listing and this write, for example in
  // another window.
  return reply.data.changes ? succeed('赠品已使用') : refuse('该赠品已被使用，请刷新后查看')
}

export const exportAllMembers = (filter: MemberFilter) =>
  exportList({
    // Reads by the filter from the database, so the export is not limited to the rows a page has
    // loaded.
    read: () => readAllMembers(dbQuery, filter),
    write: exportMembers,
    log: (count) => logged('导出数据', `导出了 ${count} 条会员数据`),
  })
