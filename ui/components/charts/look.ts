import type { BarSeriesOption, LineSeriesOption, PieSeriesOption } from 'echarts/charts'
import type {
  GridComponentOption,
  LegendComponentOption,
  TooltipComponentOption,
} from 'echarts/components'
import type { ComposeOption } from 'echarts/core'

export type ChartOption = ComposeOption<
  | BarSeriesOption
  | LineSeriesOption
  | PieSeriesOption
  | GridComponentOption
  | LegendComponentOption
  | TooltipComponentOption
>

/** A variable of the theme as its value: charts work out shades and sizes, and can't from a name. */
export const themeValue = (name: string): string =>
  getComputedStyle(document.documentElement).getPropertyValue(`--el-${name}`).trim()

export const chartColor = (tone: 'primary' | 'success' | 'warning' | 'danger' | 'info'): string =>
  themeValue(`color-${tone}`)
