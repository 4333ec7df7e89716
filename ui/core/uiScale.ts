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

/** In plain pixels and not by calc(), since charts read these variables as numbers. */
function enlarge(variables: string[], pixels = 0) {
  const root = document.documentElement
  for (const name of variables) root.style.removeProperty(name)
  if (!pixels) return
  const theme = getComputedStyle(root)
  const sizes = variables.map((name) => Number.parseFloat(theme.getPropertyValue(name)))
  variables.forEach((name, index) => root.style.setProperty(name, `${sizes[index] + pixels}px`))
}

/** A name that is no size gives the theme as it stands. */
function applyUiScale(name: string): void {
  const scale = uiScales.find(({ value }) => value === name)
  enlarge(fonts, scale?.font)
  enlarge(heights, scale?.height)
}

export async function applyStoredUiScale(): Promise<void> {
  try {
    applyUiScale((await readSettings(dbQuery, pick(systemKeys, 'font_size'))).font_size)
  } catch (error) {
    console.error('加载界面尺寸失败:', error)
  }
}
