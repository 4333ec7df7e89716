/** The least of 1, 2, 5, 10, 20, … that is not below the value. */
function roundStep(least: number): number {
  const power = 10 ** Math.floor(Math.log10(Math.max(1, least)))
  return [1, 2, 5, 10].map((factor) => factor * power).find((step) => step >= least)!
}

/**
 * Scales for amounts and counts that share one chart. They have the same grid lines and the same
 * zero, or the bars of the counts would start from the depth of a negative day.
 */
export function twinAxes(amounts: number[], counts: number[]) {
  const highest = Math.max(0, ...amounts)
  const lowest = Math.min(0, ...amounts)
  const amountStep = roundStep((highest - lowest) / 6)
  const above = Math.max(1, Math.ceil(highest / amountStep))
  const below = Math.ceil(Math.abs(lowest) / amountStep)
  const scale = (interval: number) => ({ min: -below * interval, max: above * interval, interval })
  return { amounts: scale(amountStep), counts: scale(roundStep(Math.max(0, ...counts) / above)) }
}
