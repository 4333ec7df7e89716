import { roundTo } from '@/common/money'

interface EarningRules {
  enable_points: boolean
  /** Points for each yuan. */
  points_ratio: number
}

/** Rounded first, or a ratio's tail would take a whole point away. */
export const earnedPoints = (
  yuan: number,
  { enable_points, points_ratio }: EarningRules,
): number => (enable_points ? Math.floor(roundTo(yuan * points_ratio, 6)) : 0)

/** The yuan that these points take off what is payable, `ratio` of them for each. */
export const pointsValue = (points: number, ratio: number, payable: number): number =>
  roundTo(Math.min(Math.floor(roundTo((points * 100) / ratio, 6)) / 100, payable))

/** How many of them that uses up. */
export const pointsFor = (yuan: number, ratio: number): number => Math.round(yuan * ratio)
