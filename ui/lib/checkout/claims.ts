/*
 * Gathers what a sale draws on in the store: the member with points and level, the dishes whose
 * stock it lowers, and whether a shortage refuses it. `readClaims` runs its reads one after
 * another and takes `now` last, while coupon and points deduction pass through from the cart
 * untouched. Nothing is reserved here. The result only describes the moment of reading, so
 * `findObstacle` can test it early and the checkout statements test it again when they run.
 */
import type { Id } from '@/common/id'
import { roundTo } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { localNow } from '@/common/time'
import { readLevels } from '@/ui/lib/members/levels'
import { resolveMemberLevelUpgrade } from '@/ui/lib/members/levelUpgrade'
import { earnedPoints } from '@/ui/lib/members/points'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { isPlaced } from '@/ui/lib/orders/openOrder'
import { readRow, readRows } from '@/ui/lib/read'
import { marksFor } from '@/ui/lib/sql'
import { readOrder } from '@/ui/lib/tables/tableOrders'
import type { Sale, SaleMember, StockDeduction } from './sale'
import type { CheckoutSettings } from './settings'

/** What a sale uses up, and another sale may have had first. */
export type Claims = Pick<
  Sale,
  'now' | 'member' | 'selectedCoupon' | 'pointsDeduction' | 'stockDeductions' | 'stockForbid'
>

/** A cart at its checkout. */
interface PricedCart extends Pick<Sale, 'selectedCoupon' | 'pointsDeduction' | 'finalAmount'> {
  memberInfo: { id: Id } | null
  cartItems: CartLine[]
  resumedOrderNo: string | null
}

/**
 * The level is judged by consumption including this sale: 980.50 stored and a final amount of
 * 19.50 count as 1000. Nothing is written here; points and level only reach the member's row
 * through `gains`.
 */
async function readSaleMember(
  query: QueryRows,
  id: Id,
  finalAmount: number,
  settings: CheckoutSettings,
): Promise<SaleMember> {
  const stored = await readRow<{
    total_consume: number | null
    level_id: Id | null
    level: string | null
  }>(query, 'SELECT total_consume, level_id, level FROM members WHERE id = ?', [id])
  // The id is kept beside `missing`, because `presentMember` has to tell a member whose row is
  // gone from a sale without a member.
  if (!stored) return { id, missing: true, earnedPoints: 0, newLevel: null }
  // A sale does not wait for a level that can't be found out.
  const levels = settings.enable_auto_upgrade ? await readLevels(query).catch(() => []) : []
  const consumed = roundTo(Number(stored.total_consume ?? 0) + finalAmount)
  return {
    id,
    earnedPoints: earnedPoints(finalAmount, settings),
    newLevel: resolveMemberLevelUpgrade(settings, consumed, stored, levels),
  }
}

async function readStockDeductions(
  query: QueryRows,
  lines: CartLine[],
  { enable_stock, auto_reduce_stock }: CheckoutSettings,
): Promise<StockDeduction[]> {
  // Both switches must be on; otherwise no line takes stock, and `findObstacle` has no dish to
  // test even when shortages are forbidden.
  if (!enable_stock || !auto_reduce_stock) return []
  const ids = [...new Set(lines.map(({ id }) => id))]
  const rows = await readRows<{ id: Id }>(
    query,
    `SELECT id FROM dishes WHERE stock_enabled = 1 AND id IN (${marksFor(ids)})`,
    ids,
  )
  // Ids are compared as text, so 7 and '7' count as the same dish.
  const managed = new Set(rows.map(({ id }) => String(id)))
  // The result follows the lines, not the dishes: a dish on two lines appears twice here, and
  // `mergeDishes` adds the quantities up before stock is tested.
  return lines.filter(({ id }) => managed.has(String(id)))
}

export const readClaims = async (
  query: QueryRows,
  cart: PricedCart,
  settings: CheckoutSettings,
): Promise<Claims> => ({
  member:
    cart.memberInfo &&
    (await readSaleMember(query, cart.memberInfo.id, roundTo(cart.finalAmount), settings)),
  selectedCoupon: cart.selectedCoupon,
  pointsDeduction: cart.pointsDeduction,
  stockDeductions: await readStockDeductions(query, cart.cartItems, settings),
  // Guests have what was cooked for them, whoever else has used up the stock since.
  stockForbid:
    settings.stock_shortage_action === 'forbid' &&
    !isPlaced(await readOrder(query, cart.resumedOrderNo ?? '')),
  now: localNow(),
})
