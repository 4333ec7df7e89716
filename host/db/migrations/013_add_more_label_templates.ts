/*
 * Adds ready-made label templates to print_templates. Each short entry in the list is expanded to
 * a full template, merged with the common content, and stored as JSON unless a label of that name
 * exists.
 */
import type { Connection } from '@/host/db/connection'
import { change, logOf, reported } from './helpers'

const log = logOf('013')

/**
 * Content shared by the labels. An entry overrides single fields through its own content; the
 * three main text sizes are not here because they differ by label.
 */
const commonContent = {
  showDishName: true,
  dishNameBold: true,
  showCustomerNo: true,
  customerNoBold: true,
  showPrice: true,
  priceBold: true,
  pricePrefix: '￥',
  showCategory: false,
  categorySize: 10,
  showSpec: false,
  specSize: 10,
  showBarcode: false,
  barcodeHeight: 30,
  showQRCode: false,
  qrcodeSize: 60,
  showDate: true,
  dateSize: 8,
}

/**
 * The short form of a template, holding only what sets one label apart. templateOf supplies the
 * rest.
 */
interface Label {
  name: string
  /** Width and height in millimetres. */
  size: [number, number]
  /** Text sizes of dish name, customer number and price. */
  text: [number, number, number]
  content?: Partial<typeof commonContent>
  padding: number
  lineSpacing: number
  textAlign?: 'left' | 'center'
  showBorder?: boolean
}

/**
 * The name decides whether a label is already there, so renaming an entry makes a further run
 * insert it again under the new name.
 */
const labels: Label[] = [
  {
    name: '30x20mm 价签',
    size: [30, 20],
    text: [10, 8, 12],
    content: { showCustomerNo: false, customerNoBold: false, showDate: false },
    padding: 1,
    lineSpacing: 1,
    textAlign: 'center',
  },
  {
    name: '30x40mm 小标签',
    size: [30, 40],
    text: [12, 10, 14],
    padding: 2,
    lineSpacing: 1.2,
    textAlign: 'center',
  },
  { name: '40x30mm 标准标签', size: [40, 30], text: [12, 10, 14], padding: 2, lineSpacing: 1.5 },
  {
    name: '50x30mm 宽标签',
    size: [50, 30],
    text: [14, 10, 14],
    content: { showCategory: true, dateSize: 9 },
    padding: 2,
    lineSpacing: 1.5,
  },
  {
    name: '60x40mm 中号标签',
    size: [60, 40],
    text: [16, 12, 16],
    content: { showCategory: true, showSpec: true, dateSize: 9 },
    padding: 3,
    lineSpacing: 1.8,
  },
  {
    name: '80x50mm 大号标签',
    size: [80, 50],
    text: [18, 14, 18],
    content: { showCategory: true, categorySize: 12, showSpec: true, specSize: 12, dateSize: 10 },
    padding: 4,
    lineSpacing: 2,
    showBorder: true,
  },
  {
    name: '40x60mm 竖向标签',
    size: [40, 60],
    text: [14, 12, 16],
    content: { dateSize: 9 },
    padding: 3,
    lineSpacing: 2,
    textAlign: 'center',
  },
]

/**
 * Later spreads win: the label's content overrides the common content, and the sizes from text
 * come last. For the 80x50 label, showPrice stays true from the common part, showCategory turns
 * true, and dishNameSize is 18. The orientation is 'vertical' for exactly 40 by 60 and
 * 'horizontal' otherwise. Without textAlign and showBorder the label is left-aligned and has no
 * border.
 */
function templateOf({ size, text, content, padding, lineSpacing, ...frame }: Label) {
  const [labelWidth, labelHeight] = size
  const [dishNameSize, customerNoSize, priceSize] = text
  return {
    labelWidth,
    labelHeight,
    orientation: labelWidth === 40 && labelHeight === 60 ? 'vertical' : 'horizontal',
    content: { ...commonContent, ...content, dishNameSize, customerNoSize, priceSize },
    padding,
    lineSpacing,
    textAlign: frame.textAlign ?? 'left',
    showBorder: frame.showBorder ?? false,
    borderStyle: 'solid',
    borderWidth: 1,
  }
}

export function up(db: Connection): void {
  log('添加更多标签模板...')
  reported(log, '添加标签模板失败:', () => {
    // Prepared once and run for each label. A template of another type with the same name does not
    // count as existing.
    const existing = db.prepare("SELECT 1 FROM print_templates WHERE name = ? AND type = 'label'")
    let added = 0
    for (const label of labels) {
      if (existing.get(label.name)) {
        log(`模板已存在，跳过: ${label.name}`)
        continue
      }
      // The sum takes what change returns for the inserts; skipped labels never get here. New
      // templates are stored with is_default 0, so none of them is marked as the default.
      added += change(
        db,
        `INSERT INTO print_templates (name, type, template_data, is_default, created_at)
          VALUES (?, 'label', ?, 0, datetime('now', 'localtime'))`,
        label.name,
        JSON.stringify(templateOf(label)),
      )
      log(`已添加模板: ${label.name}`)
    }
    log(`完成，共添加 ${added} 个新标签模板`)
  })
}
