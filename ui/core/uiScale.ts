import { pick, readSettings } from '@/ui/lib/settings/fields'
import { systemKeys } from '@/ui/lib/settings/keys'
import { dbQuery } from './database'

const medium = { value: 'medium', label: '中（默认）', scale: 1, font: 0, height: 0 }

/** Each size of the interface, by the pixels that it adds to the theme's fonts and heights. */
export const uiScales = [
  { value: 'small', label: '小', scale: 0.875, font: -1, height: -4 },
  medium,
  { value: 'large', label: '大', scale: 1.15, font: 2, height: 6 },
  { value: 'xlarge', label: '特大', scale: 1.3, font: 4, height: 12 },
  { value: 'xxlarge', label: '超大', scale: 1.5, font: 6, height: 18 },
]

const fonts = ['extra-small', 'small', 'base', 'medium', 'large', 'extra-large'].map(
  (size) => `--el-font-size-${size}`,
)
const heights = ['--touch', '--el-component-size-small', '--el-component-size-large']

const root = document.documentElement

const pixelsOf = (variable: string) =>
  Number.parseFloat(getComputedStyle(root).getPropertyValue(variable))

/** A width that holds a text in the theme's size, for the size that is chosen. */
export const scaled = (pixels: number) => Math.round(pixels * pixelsOf('--text-scale'))

/** In plain pixels and not by calc(), since charts read these variables as numbers. */
function enlarge(variables: string[], pixels: number) {
  for (const name of variables) root.style.setProperty(name, `${pixelsOf(name) + pixels}px`)
}

/** A name that is no size gives the theme as it stands. */
function applyUiScale(name: string): void {
  for (const variable of [...fonts, ...heights]) root.style.removeProperty(variable)
  const { scale, font, height } = uiScales.find(({ value }) => value === name) ?? medium
  root.style.setProperty('--text-scale', String(1 + font / pixelsOf('--el-font-size-base')))
  enlarge(fonts, font)
  enlarge(heights, height)
  root.style.setProperty('--ui-scale', String(scale))
  root.style.setProperty('--ui-font-size-base', `${pixelsOf('--el-font-size-base')}px`)
  root.style.setProperty('--ui-component-size', `${pixelsOf('--touch')}px`)
}

export async function applyStoredUiScale(): Promise<void> {
  try {
    applyUiScale((await readSettings(dbQuery, pick(systemKeys, 'font_size'))).font_size)
  } catch (error) {
    console.error('加载界面尺寸失败:', error)
  }
}
