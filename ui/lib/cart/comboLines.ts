/*
 * Reads what a combo consists of, tells why it can't be sold, and turns it into cart lines. The
 * rows of readComboItems feed both refuseCombo and comboLines; the latter checks neither status
 * nor stock, so a refusal has to be asked for first. The resulting lines share a group id, by
 * which the cart later treats them as one.
 */
import type { Id } from '@/common/id'
import { parseJson } from '@/common/json'
import { toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import type { Combo } from '@/ui/lib/menu/dishes'
import type { CartLine } from '@/ui/lib/orders/cartLine'
import { readRows } from '@/ui/lib/read'
import { defaultCashierSettings, type StockSettings } from '@/ui/lib/settings/cashierSettings'
import { dishLine } from './cartOperations'

/** A dish of a combo; `name` and the rest are empty when the dish no longer exists. */
export interface ComboItem {
  dish_id: Id
  quantity: number
  /** JSON list of the chosen items with their names. */
  spec_selections: string | null
  name: string | null
  image: string | null
  category_id: Id | null
  status: number | null
  stock: number | null
  stock_enabled: number | null
}

/**
 * The left join keeps items whose dish was deleted, with nulls in the dish columns, so that
 * refuseCombo can report them.
 */
export const readComboItems = (query: QueryRows, comboId: Id): Promise<ComboItem[]> =>
  readRows(
    query,
    `SELECT i.dish_id, i.quantity, i.spec_selections,
            d.name, d.image, d.category_id, d.status, d.stock, d.stock_enabled
     FROM combo_package_items i LEFT JOIN dishes d ON d.id = i.dish_id
     WHERE i.combo_id = ? ORDER BY i.sort, i.id`,
    [comboId],
  )

/** Why a combo can't be sold now, or null; it is only offered to an empty cart. */
export function refuseCombo(
  items: ComboItem[],
  stock: StockSettings = defaultCashierSettings().stock,
): string | null {
  if (!items.some((item) => item.quantity > 0)) return '该套餐暂无菜品'
  // A deleted dish has a null status and is caught here too, which is why the name needs a
  // fallback.
  const gone = items.filter((item) => item.status !== 1)
  if (gone.length) {
    const names = gone.map((item) => item.name ?? '一道已删除的菜品').join('、')
    return `套餐内含已删除或已下架菜品（${names}），无法加点，请先在套餐管理中调整`
  }
  // Short stock blocks the sale only under the forbid setting; with any other action the combo
  // goes through.
  if (!stock.enabled || stock.stock_shortage_action !== 'forbid') return null
  const short = items
    .filter((item) => item.stock_enabled === 1 && Number(item.stock ?? 0) < item.quantity)
    .map(
      (item) => `${item.name}（余 ${Math.max(0, Number(item.stock ?? 0))}，需 ${item.quantity}）`,
    )
  return short.length ? `套餐内菜品库存不足：${short.join('、')}` : null
}

/**
 * Text that doesn't hold a list, and an empty list, both give null, so a line never gets an empty
 * specification.
 */
function describeChoices(text: string | null): string | null {
  const choices = text ? parseJson(text) : null
  if (!Array.isArray(choices)) return null
  return (
    choices.map(({ group_name, item_name }) => `${group_name}: ${item_name}`).join('; ') || null
  )
}

/** One line for each unit; their prices are whole fen that add up to the combo's price. */
export function comboLines(combo: Combo, items: ComboItem[], groupId: string): CartLine[] {
  // An item with quantity 3 becomes three units, and a negative quantity counts as none. Without
  // units the result is an empty list.
  const units = items.flatMap((item) => Array<ComboItem>(Math.max(0, item.quantity)).fill(item))
  const priceFen = toFen(combo.price)
  const shareFen = Math.floor(priceFen / units.length)
  // The last unit absorbs the remainder: 1000 fen over three units are 333, 333 and 334.
  const restFen = priceFen - shareFen * (units.length - 1)
  return units.map((item, index) =>
    dishLine(
      {
        id: item.dish_id,
        name: item.name ?? '',
        image: item.image,
        price: toYuan(index === units.length - 1 ? restFen : shareFen),
        category_id: item.category_id,
      },
      {
        spec_text: describeChoices(item.spec_selections),
        spec_selections: item.spec_selections,
        combo_id: combo.id,
        combo_group_id: groupId,
        combo_name: combo.name,
        combo_allow_marketing: combo.allow_marketing === 0 ? 0 : 1,
      },
    ),
  )
}
