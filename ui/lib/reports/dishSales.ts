import type { Id } from '@/common/id'
import { roundQuantity, toFen, toYuan } from '@/common/money'
import type { QueryRows } from '@/common/sql'
import { percentOf, ranked } from './figures'
import { countedLinesSql } from './revenue'
import { addUp, LINE_DAYS, readInPieces, sumFenSql, sumOf, type Span } from './span'

/** The counted lines that were neither returned nor given away. */
export const soldLinesSql = `${countedLinesSql}
  AND i.status IS NOT 2 AND i.is_returned IS NOT 1 AND i.is_gift IS NOT 1`

interface DishSales {
  /** 0 stands for all temporary dishes together. */
  id: Id
  name: string
  quantity: number
  /** At list prices, before any discount. */
  amount: number
}

/** Every dish that was sold, best first. */
export async function queryDishSales(query: QueryRows, span: Span): Promise<DishSales[]> {
  const rows = await readInPieces<Omit<DishSales, 'amount'> & { fen: number }>(
    query,
    span,
    `SELECT i.dish_id AS id, i.dish_name AS name, TOTAL(i.quantity) AS quantity,
            ${sumFenSql('i.subtotal')} AS fen
     ${soldLinesSql} GROUP BY i.dish_id`,
    { days: LINE_DAYS },
  )
  // Latest first, so that a renamed dish has the name by which it is known now.
  const dishes = addUp(rows.reverse(), (row) => row.id, ['quantity', 'fen'])
  return ranked(dishes, (dish) => dish.fen).map(({ fen, ...dish }) => ({
    ...dish,
    quantity: roundQuantity(dish.quantity),
    amount: toYuan(fen),
  }))
}

export type Grade = 'A' | 'B' | 'C'

export interface GradedDish extends DishSales {
  contribution: number
  cumulative: number
  grade: Grade
}

/** A dish's own share counts, so the one that crosses 80 % is already a B. */
export function gradeDishes(bestFirst: DishSales[]): GradedDish[] {
  // In fen: a sum of percentages can miss exactly 80.
  const totalFen = toFen(sumOf(bestFirst, 'amount'))
  let fenSoFar = 0
  return bestFirst.map((dish) => {
    const fen = toFen(dish.amount)
    const cumulative = percentOf((fenSoFar += fen), totalFen)
    const grade = cumulative <= 80 ? 'A' : cumulative <= 95 ? 'B' : 'C'
    return { ...dish, contribution: percentOf(fen, totalFen), cumulative, grade }
  })
}
