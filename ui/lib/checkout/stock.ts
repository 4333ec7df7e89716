/*
 * Builds the guarded SQL statements that take a sale's dishes out of stock. Each dish gets three,
 * and their order matters: the movement is logged while the dish still has its old stock, then the
 * stock is lowered, then the logged amount is spread over the order's lines. The sale's
 * stockForbid decides whether a shortage blocks the sale or the deduction stops at what is there.
 */
import type { GuardedStatement } from '@/common/sql'
import { insertInto, isLiveLineSql, mustChangeRow, quantitySql, updateRows } from '@/ui/lib/sql'
import { enoughStock, mergeDishes } from './obstacles'
import type { Sale, StockDeduction } from './sale'

function takeStock(sale: Sale, { id, name, quantity }: StockDeduction): GuardedStatement[] {
  // Refunds find the movement by this text.
  const reason = `销售-订单${sale.orderNo}`
  const stock = quantitySql('stock')
  // With stockForbid off, stock 3 and quantity 5 take 3 and leave 0, and a stock already below
  // zero gives up nothing. Both forms hold exactly one placeholder, so the params stay the same.
  const taken = sale.stockForbid ? '?' : `MAX(0, MIN(?, ${stock}))`
  const left = { sql: `ROUND(${stock} - ${taken}, 3)`, params: [quantity] }
  const covered = enoughStock({ id, name, quantity })
  return [
    mustChangeRow(
      insertInto(
        'stock_adjustments',
        {
          dish_id: id,
          dish_name: name,
          adjust_type: 'sale',
          before_stock: { sql: stock },
          adjust_amount: { sql: `-${taken}`, params: [quantity] },
          after_stock: left,
          reason,
          operator_id: sale.operatorId,
          operator_name: sale.operatorName,
          created_at: sale.now,
        },
        { sql: 'FROM dishes WHERE id = ?', params: [id] },
      ),
      `「${name}」销售扣减留痕失败（菜品不存在）`,
    ),
    {
      ...updateRows(
        'dishes',
        { stock: left, updated_at: sale.now },
        sale.stockForbid ? covered.where : { sql: 'id = ?', params: [id] },
      ),
      ...(sale.stockForbid && { minChanges: 1, errorMessage: covered.message }),
    },
    {
      // The quantity taken is spread over the dish's lines in their order.
      sql: `UPDATE order_items
            SET stock_deducted = MAX(0, MIN(quantity, ROUND(
              (SELECT -adjust_amount FROM stock_adjustments
               WHERE dish_id = ? AND adjust_type = 'sale' AND reason = ?
               ORDER BY id DESC LIMIT 1)
              - (SELECT COALESCE(SUM(quantity), 0) FROM order_items AS earlier
                 WHERE earlier.order_no = order_items.order_no
                   AND earlier.dish_id = order_items.dish_id
                   AND earlier.id < order_items.id AND ${isLiveLineSql}), 3)))
            WHERE order_no = ? AND dish_id = ? AND ${isLiveLineSql}`,
      params: [id, reason, sale.orderNo, id],
    },
  ]
}

/**
 * Each dish must come once: the last statement reads only the latest movement of a dish for this
 * order.
 */
export const buildStockSqls = (sale: Sale): GuardedStatement[] =>
  mergeDishes(sale.stockDeductions).flatMap((dish) => takeStock(sale, dish))
