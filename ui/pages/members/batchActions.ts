/*
 * Applies one action to the members selected in a list: a new level, a new coupon or an export.
 * Each function checks the right and the input first, then writes, and returns true only after
 * reporting success with a log entry. Issuing coupons takes two writes in order, since the
 * template must exist before the members' coupons can refer to its id.
 */
import { localNow } from '@/common/time'
import { fail, refuse, succeed } from '@/ui/core/actions'
import { dbRun, dbTransaction } from '@/ui/core/database'
import { exportMembers } from '@/ui/core/spreadsheets'
import { checkPermission } from '@/ui/core/staff/permissionGuard'
import { hasPermission } from '@/ui/core/staff/permissions'
import { changeLevel } from '@/ui/lib/members/accounts'
import { batchStatements, batchTemplate, type BatchCoupon } from '@/ui/lib/members/couponGrants'
import type { Level } from '@/ui/lib/members/levels'
import type { Member } from '@/ui/lib/members/memberList'
import { deleteById, noSuchRow } from '@/ui/lib/sql'
import { logged } from './memberActions'

const idsOf = (members: Member[]) => members.map(({ id }) => id)

export async function batchChangeLevel(members: Member[], level?: Level): Promise<boolean> {
  if (!hasPermission('change_level')) return fail('', '您没有批量修改等级的权限，请联系店长或老板')
  if (!level) return refuse('请选择目标等级')
  const { sql, params } = changeLevel(idsOf(members), level.id, localNow())
  const reply = await dbRun(sql, params)
  if (!reply.success) return fail('操作失败：', reply.error)
  const { changes } = reply.data
  // The database's count decides, not the size of the selection: no changed row is a failure, and
  // the success text names the rows really changed.
  if (!changes) return fail('操作失败：', noSuchRow)
  return succeed(
    `成功修改 ${changes} 个会员等级为 ${level.name}`,
    logged('批量修改等级', `将 ${changes} 个会员等级修改为 ${level.name}`),
  )
}

export async function batchIssueCoupons(members: Member[], coupon: BatchCoupon): Promise<boolean> {
  if (!hasPermission('member_edit')) return fail('', '您没有批量发优惠券的权限，请联系店长或老板')
  if (!coupon.name) return refuse('请输入优惠券名称')
  // Only null and undefined are stopped by this comparison; a value of 0 passes.
  if (coupon.discount_value == null) return refuse('请输入优惠内容')
  if (!coupon.expire_date) return refuse('请选择有效期')

  // The template is written outside the transaction below, because its generated id is needed to
  // build those statements. That is why a failed transaction has to be followed by a deletion.
  const { sql, params } = batchTemplate(coupon, localNow())
  const template = await dbRun(sql, params)
  if (!template.success) return fail('创建优惠券模板失败：', template.error)
  const id = template.data.lastInsertRowid

  const reply = await dbTransaction(batchStatements(coupon, id, idsOf(members), localNow()))
  if (!reply.success) {
    // Had only the answer been lost, the coupons go with it, and a second try gives none twice.
    const undo = deleteById('coupons', id)
    // The result of the deletion is not looked at; the message gives the error of the transaction,
    // which is what went wrong first.
    await dbRun(undo.sql, undo.params)
    return fail('发放失败：', reply.error)
  }
  return succeed(
    `成功发放 ${members.length} 张优惠券`,
    logged('批量发优惠券', `向 ${members.length} 个会员发放了优惠券"${coupon.name}"`),
  )
}

export async function exportSelectedMembers(members: Member[]): Promise<boolean> {
  // checkPermission is awaited and no text is added here, while the functions above ask
  // hasPermission and word their own message.
  if (!(await checkPermission('export_data'))) return false
  const result = await exportMembers(members)
  if (!result.success) return fail('导出失败：', result.error)
  return succeed(
    `导出成功！共 ${members.length} 条数据`,
    logged('批量导出', `批量导出了 ${members.length} 条会员数据`),
  )
}
