/*
 * Sets up ECharts and passes on the chart component of `vue-echarts`, so that whoever imports it
 * from here has the theme registered first. The look is read from the page's CSS variables once,
 * when the module loads: the styles must be in place by then.
 */
import { BarChart, LineChart, PieChart } from 'echarts/charts'
import { GridComponent, LegendComponent, TooltipComponent } from 'echarts/components'
import { registerTheme, use } from 'echarts/core'
import { SVGRenderer } from 'echarts/renderers'
import { chartColors, themeValue } from './look'

export { default } from 'vue-echarts'

// ECharts draws only what is registered, so a new kind of chart or component has to be added here.
use([BarChart, LineChart, PieChart, GridComponent, LegendComponent, TooltipComponent, SVGRenderer])

const text = {
  color: themeValue('text-color-secondary'),
  fontFamily: themeValue('font-family'),
  fontSize: Number.parseInt(themeValue('font-size-extra-small'), 10),
}

const axis = {
  axisLabel: { ...text, hideOverlap: true },
  nameTextStyle: text,
  axisLine: { lineStyle: { color: themeValue('border-color') } },
  splitLine: { lineStyle: { color: themeValue('border-color-lighter') } },
}

registerTheme('mensaro', {
  color: chartColors(),
  animation: false,
  textStyle: text,
  grid: { left: 8, right: 8, top: 48, bottom: 8 },
  categoryAxis: axis,
  valueAxis: axis,
  legend: { top: 0, textStyle: text },
  tooltip: { confine: true, textStyle: { ...text, color: themeValue('text-color-primary') } },
  bar: { barMaxWidth: 48 },
})
