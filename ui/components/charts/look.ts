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

const tones = ['primary', 'success', 'warning', 'danger', 'info'] as const

export const chartColor = (tone: (typeof tones)[number]): string => themeValue(`color-${tone}`)

/** For series and slices, in turn. */
export const chartColors = (): string[] => [...tones.map(chartColor), '#7a4fb5', '#128a94']
