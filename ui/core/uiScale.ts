import { pick, readSettings } from '@/ui/lib/settings/fields'
import { systemKeys } from '@/ui/lib/settings/keys'
import { dbQuery } from './database'

/** Each size of the interface, by the pixels that it adds to the theme's fonts and heights. */
export const uiScales = [
  { value: 'small', label: '小', font: -1, height: -4 },
  { value: 'medium', label: '中（默认）', font: 0, height: 0 },
  { value: 'large', label: '大', font: 2, height: 6 },
  { value: 'xlarge', label: '特大', font: 4, height: 12 },
  { value: 'xxlarge', label: '超大', font: 6, height: 18 },
]

const fonts = ['extra-small', 'small', 'base', 'medium', 'large', 'extra-large'].map(
  (size) => `--el-font-size-${size}`,
)
const heights = ['--touch', '--el-component-size-small', '--el-component-size-large']

const root = document.documentElement

const pixelsOf = (variable: string) =>
  Number.parseFloat(getComputedStyle(root).getPropertyValue(variable))

/** A width that holds a text in the theme's size, for the size that is chosen. */
export const scaled = (pixels: number) => Math.round(pixels * pixelsOf('--ui-scale'))

/** In plain pixels and not by calc(), since charts read these variables as numbers. */
function enlarge(variables: string[], pixels: number) {
  for (const name of variables) root.style.setProperty(name, `${pixelsOf(name) + pixels}px`)
}

/** A name that is no size gives the theme as it stands. */
function applyUiScale(name: string): void {
  for (const variable of [...fonts, ...heights, '--ui-scale']) root.style.removeProperty(variable)
  const scale = uiScales.find(({ value }) => value === name)
  if (!scale?.font) return
  root.style.setProperty('--ui-scale', String(1 + scale.font / pixelsOf('--el-font-size-base')))
  enlarge(fonts, scale.font)
  enlarge(heights, scale.height)
}

export async function applyStoredUiScale(): Promise<void> {
  try {
    applyUiScale((await readSettings(dbQuery, pick(systemKeys, 'font_size'))).font_size)
  } catch (error) {
    console.error('加载界面尺寸失败:', error)
  }
}
