import { ElMessage } from 'element-plus'
import { sameId, type Id } from '@/common/id'
import { fenText, roundQuantity, toFen, yuanText } from '@/common/money'
import type { GuardedStatement } from '@/common/sql'
import { localNow } from '@/common/time'
import { act, fail, failWithError, refuse, succeed } from '@/ui/core/actions'
import { dbQuery } from '@/ui/core/database'
import { confirmAction } from '@/ui/core/dialogs'
import { generateOrderNo } from '@/ui/core/orderNo'
import { callOffParts, prepareMoveNotice } from '@/ui/core/printing/kitchenNotices'
import {
  autoPrintKitchenOrder,
  readKnownDishes,
  ticketUnderWay,
} from '@/ui/core/printing/kitchenTickets'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { prepareReceipt, runWithReceipt } from '@/ui/core/staff/operationLog'
import { hintIfHidden, inReservations } from '@/ui/core/staff/permissions'
import { getCurrentOperatorName, getCurrentUserId } from '@/ui/core/staff/user'
import { announceTables } from '@/ui/core/tableChanges'
import type { Dish } from '@/ui/lib/menu/dishes'
import { isInSaleWindow } from '@/ui/lib/menu/saleWindows'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import type { CartTable } from '@/ui/lib/orders/cartTable'
import { readOrderLines, type OpenOrder, type StoredLine } from '@/ui/lib/orders/openOrder'
import { describeHeldDishes, dishText } from '@/ui/lib/printing/kitchenTicket'
import { buildAddDishStatements } from '@/ui/lib/tables/addDishes'
import { readSeatedDeposits, type SeatedDeposit } from '@/ui/lib/tables/deposits'
import { buildMergeStatements } from '@/ui/lib/tables/merge'
import { buildReturnStatements } from '@/ui/lib/tables/returnDish'
import { buildSplitStatements } from '@/ui/lib/tables/split'
import {
  asLine,
  readOpenOrders,
  readOrder,
  serveLineStatement,
  valueFen,
  type LinePart,
} from '@/ui/lib/tables/tableOrders'
import { buildTransferStatements } from '@/ui/lib/tables/transfer'
import { logged } from './tableActions'

interface Plan {
  statements: GuardedStatement[]
  log: string
  /** Said again beside the success. */
  heldDishes?: string[]
  /** Follows the commit, and is not waited for. */
  tellKitchen?: () => unknown
}

interface Change {
  /** Left out, nothing is asked. */
  question?: string
  /** From the orders as they were when the question was put: changed since, they refuse it. */
  plan(now: string): Promise<Plan>
}

/** One opening of a dialog, which remembers what its last press sent. */
export interface Attempt {
  sent?: Plan & { isWritten(): Promise<boolean> }
}

async function changeOrders(
  action: '增菜' | '退菜' | '转台' | '并台' | '拆台',
  read: () => Promise<Change | false>,
  attempt: Attempt = {},
): Promise<boolean> {
  const confirm = `确认${action}`
  try {
    if (await attempt.sent?.isWritten()) {
      refuse(`上一次${action}已经成功，本次没有再提交，请核对订单`)
    } else {
      const change = await read()
      if (!change) return false
      const { question } = change
      if (question && !(await confirmAction(question, { title: confirm, confirm }))) return false
      const plan = await change.plan(localNow())
      const receipt = await prepareReceipt(logged(action, plan.log))
      attempt.sent = { ...plan, isWritten: receipt.isWritten }
      await runWithReceipt(plan.statements, receipt)
      succeed(`${action}成功`)
      for (const message of plan.heldDishes ?? []) ElMessage.warning({ message, duration: 10_000 })
    }
    void attempt.sent?.tellKitchen?.()
    return true
  } catch (error) {
    return failWithError(`${action}失败：`, error)
  } finally {
    announceTables()
  }
}

/** What the guests will owe together, where that is another sum than now. */
const sumChange = ({ dueBefore, dueAfter }: { dueBefore: number; dueAfter: number }): string[] =>
  dueBefore === dueAfter ? [] : [`合计 ${fenText(dueBefore)} → ${fenText(dueAfter)}`]

const leftDeposits = (deposits: SeatedDeposit[], action: '并台' | '拆台') =>
  deposits.map(
    ({ table_number, deposit }) =>
      `桌台 ${table_number} 的押金 ${yuanText(deposit)} 不会抵扣${action === '并台' ? '合并后' : '拆出'}的账单，${action}后${inReservations('退还')}`,
  )

/** The most of a dish that one line may ask for; undefined where no stock is kept. */
export const stockOf = (dishes: Dish[], id: Id): number | undefined => {
  const dish = dishes.find((each) => sameId(each.id, id))
  return dish?.stock_enabled === 1 ? Number(dish.stock ?? 0) : undefined
}

/** No guard can tell a second try from a second helping; the attempt does. */
export async function submitAddDishes(
  attempt: Attempt,
  orderNo: string,
  lines: CartLine[],
  dishes: Dish[],
) {
  for (const { id, name } of lines) {
    const stock = stockOf(dishes, id) ?? Infinity
    const quantity = roundQuantity(
      lines.reduce((sum, line) => sum + (sameId(line.id, id) ? line.quantity : 0), 0),
    )
    if (quantity > stock) return refuse(`「${name}」库存不足（剩 ${stock}，需 ${quantity}）`)
    const dish = dishes.find((each) => sameId(each.id, id))
    if (dish && !isInSaleWindow(dish)) return refuse(`「${name}」现在是非售卖时段`)
  }
  async function read() {
    const order = await readOrder(dbQuery, orderNo)
    if (!order) return fail('', '订单不存在')
    if (!['pending', 'confirmed'].includes(order.status))
      return fail('', '订单已结账/取消，不能增菜')
    const added = lines.map(({ name, quantity }) => `${name}×${quantity}`).join('、')
    return {
      plan: async (now: string) => ({
        statements: await buildAddDishStatements(dbQuery, order, lines, now),
        log: `订单 ${orderNo} 增菜 ${lines.length} 项：${added}`,
        tellKitchen: () => autoPrintKitchenOrder(orderNo),
      }),
    }
  }
  return changeOrders('增菜', read, attempt)
}

interface DishReturn extends LinePart {
  reason: string
  remark: string
}

export async function submitDishRefund({ reason, remark, ...part }: DishReturn) {
  const { line, quantity } = part
  if (!reason) return refuse('请选择退菜原因')
  const orderNo = line.order_no
  return changeOrders('退菜', async () => {
    const order = await readOrder(dbQuery, orderNo)
    if (!order) return fail('', '订单不存在')
    const build = (now: string) =>
      buildReturnStatements(dbQuery, order, [part], {
        reason: remark ? `${reason} - ${remark}` : reason,
        operator: getCurrentOperatorName(),
        now,
      })
    const value = valueFen([part])
    const offBill = toFen(order.final_amount) - (await build(localNow())).dueFen
    // The last dish of a combo takes along what kept the fees away.
    const change = offBill < 0 ? '应收增加' : '应收减少'
    return {
      question: [
        `确定要退菜 ${dishText(line, quantity)} 吗？`,
        `退菜金额：${fenText(value)}`,
        ...(offBill === value ? [] : [`${change}：${fenText(Math.abs(offBill))}`]),
      ].join('\n'),
      async plan(now) {
        const { statements } = await build(now)
        const known = await readKnownDishes(orderNo)
        return {
          statements,
          log: `订单 ${orderNo} 退菜：${line.dish_name} x${quantity}，原因：${reason}`,
          tellKitchen: () => callOffParts(orderNo, known, [part], reason),
        }
      },
    }
  })
}

export const markServed = (line: StoredLine, reload: () => unknown) =>
  act({
    write: serveLineStatement(line.id),
    failure: '操作失败：',
    success: '已标记为上菜',
    log: logged('标记上菜', `订单 ${line.order_no}，菜品：${line.dish_name}`),
    reload() {
      void tellMissedTickets().catch(console.error)
      return reload()
    },
  })

const ordersAt = ({ id }: CartTable, orders: OpenOrder[]) =>
  orders.filter(({ table_id }) => sameId(table_id, id))

export function submitTransferTable(source: CartTable, target: CartTable, reason: string) {
  const [from, to] = [`桌台 ${source.number}`, `桌台 ${target.number}`]
  return changeOrders('转台', async () => {
    const orders = await readOpenOrders(dbQuery, source.id)
    const build = (now: string) =>
      buildTransferStatements(dbQuery, { from: source, to: target, orders }, now)
    return {
      question: [
        `确定要将${from} 的订单转移到${to} 吗？`,
        ...sumChange(await build(localNow())),
      ].join('\n'),
      plan: async (now) => ({
        statements: (await build(now)).statements,
        log: `${from} 转移到${to}${reason && `，原因：${reason}`}`,
        tellKitchen: await prepareMoveNotice({
          from: [source],
          to: target,
          orders,
          orderNo: orders[0]?.order_no,
          alsoServed: true,
        }),
      }),
    }
  })
}

export function submitMergeTables(target: CartTable, sources: CartTable[]) {
  return changeOrders('并台', async () => {
    const open = await readOpenOrders(dbQuery)
    const [into] = ordersAt(target, open)
    if (!into) return refuse('目标桌台无进行中订单（占用标记可能未刷新），请重试')
    const merged = sources.flatMap((source) => ordersAt(source, open))
    if (!merged.length) return refuse('源桌台无进行中订单，无需并台')
    const build = (now: string) =>
      buildMergeStatements(dbQuery, ordersAt(target, open), target, merged, now)
    const deposits = await readSeatedDeposits(dbQuery, merged)
    const joined = [into, ...merged]
    const lines = await Promise.all(joined.map(({ order_no }) => readOrderLines(dbQuery, order_no)))
    const heldDishes = describeHeldDishes(joined, lines.flat(), hintIfHidden([into]))
    const tables = sources.map(({ number }) => number).join('、')
    const orders = merged.map(({ order_no }) => order_no).join('、')
    return {
      question: [
        `确定要将 ${sources.length + 1} 个桌台合并到桌台 ${target.number} 吗？`,
        ...sumChange(await build(localNow())),
        ...leftDeposits(deposits, '并台'),
        ...heldDishes,
      ].join('\n'),
      plan: async (now) => ({
        heldDishes,
        statements: (await build(now)).statements,
        log: `桌台 ${tables} 并入 ${target.number}，源单 ${orders} → 目标单 ${into.order_no}`,
        tellKitchen: await prepareMoveNotice({
          from: sources,
          to: target,
          orders: merged,
          orderNo: into.order_no,
        }),
      }),
    }
  })
}

export function submitSplitTable(source: CartTable, target: CartTable, moves: LinePart[]) {
  return changeOrders('拆台', async () => {
    // A part that leaves while its ticket prints would not be marked with it, and cooked again.
    const divided = moves.filter(({ line, quantity }) => quantity < line.quantity)
    const moment = AbortSignal.timeout(2000)
    try {
      await Promise.all(divided.map(({ line }) => ticketUnderWay(line.order_no, moment)))
    } catch {
      return refuse('厨房单正在打印，请稍后再拆台')
    }
    const split = {
      from: source,
      to: target,
      moves,
      orders: await readOpenOrders(dbQuery),
      newOrderNo: generateOrderNo(),
      operatorId: getCurrentUserId(),
    }
    const preview = await buildSplitStatements(dbQuery, split, localNow())
    const emptied = preview.sources.filter(({ isEmptied }) => isEmptied).map(({ order }) => order)
    const sourceNos = preview.sources.map(({ order }) => order.order_no).join('、')
    const heldDishes = describeHeldDishes(
      split.orders,
      moves.map(asLine),
      hintIfHidden(ordersAt(target, split.orders).slice(0, 1)),
    )
    const moved = `${moves.length} 项（${fenText(valueFen(moves))}）`
    return {
      question: [
        `确定要将桌台 ${source.number} 的 ${moves.length} 项菜品拆分到桌台 ${target.number} 吗？`,
        ...sumChange(preview),
        ...leftDeposits(await readSeatedDeposits(dbQuery, emptied), '拆台'),
        ...heldDishes,
      ].join('\n'),
      plan: async (now) => ({
        heldDishes,
        statements: (await buildSplitStatements(dbQuery, split, now)).statements,
        log: `桌台 ${source.number} 拆出 ${moved}到桌台 ${target.number}，源单 ${sourceNos} → 目标单 ${preview.target.order_no}`,
        tellKitchen: await prepareMoveNotice({
          from: [source],
          to: target,
          orders: preview.sources.map(({ order }) => order),
          orderNo: preview.target.order_no,
          parts: moves,
        }),
      }),
    }
  })
}
