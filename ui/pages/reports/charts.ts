/*
 * Turns the figures of the sales reports into ECharts options, without loading or drawing anything
 * itself. The two charts that set money beside order counts take their series and y axes from
 * takings and add an x axis, a legend and a tooltip; the two pie charts build on ring in the same
 * way. Rows are plotted in the order they come in, so sorting is up to the caller. Colours are
 * looked up while an option is built, so a change of theme shows only in options built after it.
 */
import type { DefaultLabelFormatterCallbackParams as Point } from 'echarts'
import { yuanText } from '@/common/money'
import { chartColor, chartColors, themeValue, type ChartOption } from '@/ui/components/charts/look'
import { html, type Markup } from '@/ui/lib/html'
import { payMethodLabels } from '@/ui/lib/payMethods'
import type { Hourly, Spending } from '@/ui/lib/reports/analysis'
import type { DayPair } from '@/ui/lib/reports/comparison'
import type { GradedDish } from '@/ui/lib/reports/dishSales'
import { percentOf, percentText } from '@/ui/lib/reports/figures'
import type { DailyRevenue, PayMethodRevenue, Revenue } from '@/ui/lib/reports/revenue'
import { sumOf } from '@/ui/lib/reports/span'
import { twinAxes } from '@/ui/lib/reports/twinAxes'
import { gradeTones, payMethodName } from './labels'

/**
 * ECharts supplies the coloured dot as ready HTML. Wrapped as Markup, it goes into html as such
 * and not as plain text.
 */
const marker = (point: Point): Markup => ({ markup: String(point.marker) })
const hint = html`<div class="note">点击查看详情</div>`
/**
 * ECharts types the value of a point loosely, hence the unknown and the conversion.
 */
const asYuan = (value: unknown) => yuanText(Number(value))

/** Monotone, so that the curve shows no peak or loss that no day had. */
const curve = { type: 'line', smooth: true, smoothMonotone: 'x', symbolSize: 8 } as const

/** The bars of the order counts behind the line of the net amounts, each on an axis of its own. */
function takings(rows: Revenue[], amountName: string, amountSide: 'left' | 'right') {
  // Amounts, counts and the caller's x axis are matched by index alone, so no row may be dropped
  // or reordered here.
  const amounts = rows.map((row) => row.netAmount)
  const counts = rows.map((row) => row.orderCount)
  // Both scales come out of one call because they have to fit each other. Where the count axis
  // runs below zero its formatter leaves the labels blank, as there is no negative number of
  // orders.
  const scales = twinAxes(amounts, counts)
  return {
    yAxis: [
      { name: `${amountName}(元)`, position: amountSide, ...scales.amounts },
      {
        name: '订单数',
        position: amountSide === 'left' ? 'right' : 'left',
        axisLabel: { formatter: (count: number) => (count < 0 ? '' : String(count)) },
        ...scales.counts,
      },
    ],
    series: [
      { ...curve, name: amountName, data: amounts, tooltip: { valueFormatter: asYuan } },
      {
        type: 'bar',
        name: '订单数',
        yAxisIndex: 1,
        data: counts,
        itemStyle: { color: chartColor('success'), opacity: 0.35 },
      },
    ],
  } satisfies ChartOption
}

/**
 * With triggerEvent the dates on the axis report clicks too, not only the points.
 */
export const salesTrendChart = (days: DailyRevenue[]): ChartOption => ({
  ...takings(days, '营业额', 'left'),
  xAxis: { data: days.map((day) => day.date), triggerEvent: true },
  legend: {},
  tooltip: {
    trigger: 'axis',
    // A formatter replaces the whole tooltip, the valueFormatter from takings included, so the
    // units are set again here: the line goes through asYuan, and a bar of 12 reads 12单.
    formatter(shown) {
      // ECharts declares either one point or a list of them; flat makes a list of both.
      const points = [shown].flat()
      const lines = points.map((point) => {
        const value = point.seriesType === 'line' ? asYuan(point.value) : `${point.value}单`
        return html`<div>${marker(point)}${point.seriesName}: ${value}</div>`
      })
      // The points under one axis pointer share their category, so the first one gives the date
      // for all.
      return html`<b>${points[0].name}</b>${lines}${hint}`.markup
    },
  },
})

/**
 * Without a formatter of its own the tooltip falls back on the valueFormatter in takings. The
 * counts have the left axis here and the amounts the right one, and the legend follows that order.
 */
export const hourChart = ({ hours }: Hourly): ChartOption => ({
  ...takings(hours, '销售额', 'right'),
  xAxis: { data: hours.map(({ hour }) => `${hour}:00`) },
  legend: { data: ['订单数', '销售额'] },
  tooltip: { trigger: 'axis' },
})

/**
 * Without an itemStyle, or with an undefined colour in it, ECharts picks the colour from its
 * palette.
 */
interface Slice {
  name: string
  value: number
  itemStyle?: { color: string | undefined }
}

/** The legend tells the shares, since a finger can't hover. */
function ring(name: string, slices: Slice[], tooltip: (point: Point) => Markup): ChartOption {
  const shareOf = (label: string) => {
    // The legend passes nothing but a name, and two slices may share one. Their values are added
    // up: with 30 and 10 under one name in a total of 80, the entry shows one half.
    const own = slices.filter((slice) => slice.name === label)
    return percentText(percentOf(sumOf(own, 'value'), sumOf(slices, 'value')))
  }
  // With selectedMode off, a tap on the legend hides no slice. Otherwise ECharts would work out
  // its percentages over the visible slices, while the legend still counts all of them.
  return {
    legend: {
      // Named, or a ring without slices would list its own name.
      data: slices.map((slice) => slice.name),
      orient: 'vertical',
      top: 'middle',
      right: 0,
      selectedMode: false,
      formatter: (label) => `${label}  ${shareOf(label)}`,
    },
    tooltip: { formatter: (shown) => tooltip([shown].flat()[0]).markup },
    series: {
      type: 'pie',
      name,
      data: slices,
      right: 150,
      radius: ['52%', '86%'],
      itemStyle: { borderColor: themeValue('bg-color'), borderWidth: 1 },
      label: { show: false, position: 'center' },
      emphasis: { label: { show: true, fontWeight: 'bold' } },
    },
  }
}

/** A method keeps its colour from one period to the next. */
const payMethodColor = (code: string) => chartColors()[Object.keys(payMethodLabels).indexOf(code)]

/**
 * Slices are coloured by code and not by position. A code that payMethodLabels lacks has the index
 * -1, which gives an undefined colour and leaves the choice to ECharts.
 */
export const payMethodChart = (methods: PayMethodRevenue[]): ChartOption =>
  ring(
    '支付方式',
    methods.map(({ pay_method, amount }) => ({
      name: payMethodName(pay_method),
      value: amount,
      itemStyle: { color: payMethodColor(pay_method) },
    })),
    (point) => {
      const text = `${point.name}: ${asYuan(point.value)} (${point.percent}%)`
      return html`<div>${point.seriesName}</div>
        ${marker(point)}${text}${hint}`
    },
  )

export const bandChart = ({ bands }: Spending): ChartOption =>
  ring(
    '客单价分布',
    bands.map(({ range, count }) => ({ name: range, value: count })),
    (point) => html`${point.name}: ${Number(point.value)}单 (${point.percent}%)`,
  )

export const averageChart = ({ days }: Spending): ChartOption => ({
  xAxis: { data: days.map((day) => day.date) },
  yAxis: { name: '客单价(元)' },
  tooltip: {
    trigger: 'axis',
    formatter(shown) {
      // There is a single series, so the first point is the only one.
      const [{ name, value }] = [shown].flat()
      return html`${name}<br />平均客单价: ${asYuan(value)}`.markup
    },
  },
  series: { ...curve, areaStyle: { opacity: 0.15 }, data: days.map((day) => day.avgAmount) },
})

/**
 * A category axis starts at the bottom; inverse puts the first dish on top. With interval 0 no
 * label is skipped when the bars stand close.
 */
export const topDishChart = (dishes: GradedDish[]): ChartOption => ({
  grid: { top: 8 },
  xAxis: { name: '销售额(元)', nameLocation: 'middle', nameGap: 30 },
  yAxis: {
    data: dishes.map((dish) => dish.name ?? ''),
    inverse: true,
    axisLabel: { interval: 0, width: 100, overflow: 'truncate' },
  },
  tooltip: { trigger: 'axis', axisPointer: { type: 'shadow' }, valueFormatter: asYuan },
  series: {
    type: 'bar',
    data: dishes.map(({ amount, grade }) => ({
      value: amount,
      itemStyle: { color: chartColor(gradeTones[grade]) },
    })),
  },
})

/**
 * One DayPair feeds both curves, so the two days compared stand above each other under one label.
 */
export const comparisonChart = (days: DayPair[], now: string, before: string): ChartOption => ({
  xAxis: { data: days.map((day) => day.dayLabel) },
  yAxis: { name: '营业额(元)' },
  legend: {},
  tooltip: { trigger: 'axis', valueFormatter: asYuan },
  series: [
    { ...curve, name: now, data: days.map((day) => day.currentRevenue) },
    {
      ...curve,
      name: before,
      data: days.map((day) => day.previousRevenue),
      color: chartColor('warning'),
      lineStyle: { type: 'dashed' },
    },
  ],
})
