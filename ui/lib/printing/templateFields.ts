/*
 * Describes the fields of the receipt, kitchen and label templates as data: the path of each in
 * the template, the value a new template starts with, and the control that edits it. Small
 * builders such as flag, text, size and choice make the fields, `opens` ties fields to a switch,
 * and `idle` marks those that no printout uses. Groups that two kinds share come from functions
 * whose arguments set the defaults or the first part of the path. templateSections gathers the
 * three kinds under their headings.
 */
import { alignments, choicesOf, type Choice } from './choices'
import type { PrintTemplate } from './documents'

export type TemplateKind = PrintTemplate['type']

/**
 * `kind` decides which other members exist, so check it before reading `choices`, `min` or `rows`.
 */
type Control =
  | { kind: 'switch' }
  | { kind: 'text'; placeholder?: string; rows?: number }
  | { kind: 'number'; min: number; max: number; step: number; unit: string }
  | { kind: 'radio' | 'select'; choices: Choice[] }

export interface TemplateField {
  /** `key` or `group.key`. */
  path: string
  /** In a new template; the font and its weight are absent there. */
  initial?: string | number | boolean
  label?: string
  /** A field without one is edited only as JSON. */
  control?: Control
  hint?: string
  /** What prints while a layout does not say. */
  unset?: boolean
  /** The switch that must be on for the control to be shown. */
  under?: string
  /** No printout uses it. */
  idle?: true
}

/**
 * Marks a copy and leaves the field passed in as it was.
 */
const idle = (field: TemplateField): TemplateField => ({ ...field, idle: true })

const flag = (path: string, label: string, initial: boolean): TemplateField => ({
  path,
  label,
  initial,
  control: { kind: 'switch' },
})

const text = (
  path: string,
  label: string,
  initial: string,
  placeholder?: string,
  rows?: number,
): TemplateField => ({
  path,
  label,
  initial,
  control: { kind: 'text', placeholder, rows },
})

/**
 * The last argument is the minimum, the maximum and, if it isn't 1, the step: [8, 24] moves by 1,
 * [60, 200, 10] by 10.
 */
const size = (
  path: string,
  label: string,
  initial: number,
  unit: string,
  [min, max, step = 1]: number[],
): TemplateField => ({
  path,
  label,
  initial,
  control: { kind: 'number', min, max, step, unit },
})

const choice = (
  path: string,
  label: string,
  initial: string | number,
  choices: Choice[],
): TemplateField => ({
  path,
  label,
  initial,
  control: { kind: 'radio', choices },
})

/** A switch with the fields that matter only while it is on. */
const opens = (first: TemplateField, ...rest: TemplateField[]) => [
  first,
  ...rest.map((field) => ({ ...field, under: first.path, idle: field.idle || first.idle })),
]

/**
 * The order here is the order of the choices. 行楷 and 华文行楷 share one value, so a value doesn't
 * always lead back to one label.
 */
const fonts = Object.entries({
  默认字体: 'default',
  宋体: 'SimSun, serif',
  黑体: 'SimHei, sans-serif',
  微软雅黑: 'Microsoft YaHei, sans-serif',
  楷体: 'KaiTi, serif',
  仿宋: 'FangSong, serif',
  行楷: 'STXingkai, cursive',
  华文新魏: 'STXinwei, serif',
  华文行楷: 'STXingkai, cursive',
  华文楷体: 'STKaiti, serif',
  等线: 'DengXian, sans-serif',
  Arial: 'Arial, sans-serif',
  'Courier New': 'Courier New, monospace',
}).map(([label, value]) => ({ label, value }))

const fontFamily: TemplateField = {
  path: 'fontFamily',
  label: '字体',
  control: { kind: 'select', choices: fonts },
}
/**
 * A layout without fontBold prints in bold, so absent and false are different states and must not
 * be merged.
 */
const fontBold: TemplateField = {
  path: 'fontBold',
  label: '字体加粗',
  control: { kind: 'switch' },
  unset: true,
  hint: '全体字体是否加粗',
}
/**
 * For receipts and kitchen tickets, which start from one size, 12 and 14. A label sets a size for
 * each of its parts instead.
 */
const type = (fontSize: number) => [
  fontFamily,
  size('fontSize', '字体大小', fontSize, 'px', [8, 24]),
  fontBold,
]

const paperWidth = idle(
  choice('paperWidth', '纸张宽度', 80, [
    { value: 58, label: '58mm' },
    { value: 80, label: '80mm' },
  ]),
)

const copies = size('printCopies', '打印份数', 1, '份', [1, 5])

/**
 * These are all idle. Receipts pass 100 and 80 as the heights of header and footer, kitchen
 * tickets 80 and 60.
 */
const trimmings = (headerHeight: number, footerHeight: number) =>
  [
    size('charSpacing', '字符间距', 0, 'px', [0, 10]),
    size('header.height', '页眉高度', headerHeight, 'px', [60, 200, 10]),
    size('footer.height', '页脚高度', footerHeight, 'px', [60, 200, 10]),
    flag('showLogo', '打印LOGO', false),
    flag('showDivider', '显示分隔线', true),
  ].map(idle)

/**
 * The receipt keeps these switches under body and the kitchen ticket under header, so the same
 * switch is body.showTime in one and header.showTime in the other.
 */
const orderFacts = (group: string) => [
  flag(`${group}.showOrderNo`, '显示订单号', true),
  flag(`${group}.showTableNo`, '显示桌台号', true),
  flag(`${group}.showTime`, '显示时间', true),
]

/** The fields under the headings of the editor. */
type Sections = Record<string, TemplateField[]>

/**
 * `opens` hands `idle` down but not up: storePhone becomes idle because its switch showStorePhone
 * is, while storeNameBold is idle by itself under showStoreName, which does print.
 * generateReceiptHtml reads these paths by name, so a path renamed here has to change there too.
 * The two tax fields have no control, yet their initial values still belong to a new template.
 */
const receipt: Sections = {
  页眉设置: [
    ...opens(
      flag('header.showStoreName', '显示门店名', true),
      idle(flag('header.storeNameBold', '门店名加粗', true)),
    ),
    ...opens(
      idle(flag('header.showStorePhone', '显示电话', false)),
      text('header.storePhone', '电话号码', '', '请输入门店电话'),
    ),
    ...opens(
      idle(flag('header.showStoreAddress', '显示地址', false)),
      text('header.storeAddress', '门店地址', '', '请输入门店地址'),
    ),
    ...opens(
      flag('header.showWelcome', '显示欢迎语', true),
      text('header.welcomeText', '欢迎语内容', '欢迎光临'),
    ),
  ],
  正文设置: [
    ...orderFacts('body'),
    idle(flag('body.showServer', '显示服务员', false)),
    flag('body.showItems', '显示菜品明细', true),
    flag('body.showItemRemark', '显示备注', false),
    flag('body.showMember', '显示会员信息', false),
    idle(size('body.lineSpacing', '行间距', 4, 'px', [0, 20])),
  ],
  页脚设置: [
    ...opens(
      flag('footer.showTotal', '显示合计', true),
      idle(flag('footer.totalBold', '合计加粗', true)),
    ),
    flag('footer.showPayMethod', '显示支付方式', true),
    flag('footer.showDiscount', '显示折扣', false),
    { path: 'footer.showTax', initial: false },
    { path: 'footer.taxRate', initial: 0 },
    idle(flag('footer.showOperator', '显示操作员', false)),
    ...opens(
      flag('footer.showThanks', '显示感谢语', true),
      text('footer.thanksText', '感谢语内容', '谢谢惠顾，欢迎再次光临！'),
    ),
    ...opens(
      idle(flag('footer.showFooterMessage', '自定义页脚', false)),
      text('footer.footerMessage', '页脚内容', '', '可输入联系方式、营业时间等信息', 2),
    ),
  ],
  样式设置: [
    ...type(12),
    size('width', '小票宽度', 300, 'px', [200, 400, 10]),
    paperWidth,
    ...trimmings(100, 80),
    ...opens(
      idle(flag('showQRCode', '显示二维码', false)),
      size('qrcodeSize', '二维码尺寸', 150, 'px', [80, 200, 10]),
    ),
  ],
}

/**
 * showPrintTime, width and qrcodeSize have no control and are edited only as JSON. showPrintTime
 * stands among the body's fields but is stored under footer: the headings only sort the editor,
 * and the path decides where a value goes.
 */
const kitchen: Sections = {
  页眉设置: [
    ...opens(
      flag('header.showTitle', '显示标题', true),
      text('header.title', '标题内容', '厨房单'),
    ),
    ...orderFacts('header'),
  ],
  正文设置: [
    flag('body.showItems', '显示菜品', true),
    flag('body.showQuantity', '显示数量', true),
    flag('body.showRemark', '显示备注', true),
    flag('body.highlightNew', '高亮新菜', true),
    { path: 'footer.showPrintTime', initial: true },
  ],
  样式设置: [
    ...type(14),
    { path: 'width', initial: 300 },
    paperWidth,
    copies,
    ...trimmings(80, 60),
    { path: 'qrcodeSize', initial: 120 },
  ],
}

/**
 * Lengths on the label are in mm, fonts in pt, and the border and codes in px. `copies` is spread
 * so that the hint added here doesn't show up in the kitchen's field. The border section is the
 * list that `opens` returns, so it needs no spread; under its switch the style is idle while the
 * width is not.
 */
const label: Sections = {
  标签尺寸: [
    size('labelWidth', '标签宽度', 50, 'mm', [20, 100, 5]),
    size('labelHeight', '标签高度', 40, 'mm', [15, 100, 5]),
    choice(
      'orientation',
      '标签方向',
      'horizontal',
      choicesOf({ horizontal: '横向', vertical: '纵向' }),
    ),
  ],
  打印设置: [{ ...copies, hint: '每个菜品的标签打印份数' }],
  内容设置: [
    ...opens(
      flag('content.showDishName', '显示菜品名', true),
      size('content.dishNameSize', '名称字号', 16, 'pt', [8, 32]),
      flag('content.dishNameBold', '名称加粗', true),
    ),
    ...opens(
      flag('content.showPrice', '显示价格', true),
      size('content.priceSize', '价格字号', 14, 'pt', [8, 28]),
      flag('content.priceBold', '价格加粗', true),
      text('content.pricePrefix', '价格前缀', '￥', '如：￥'),
    ),
    ...opens(
      flag('content.showCategory', '显示分类', false),
      size('content.categorySize', '分类字号', 10, 'pt', [8, 16]),
    ),
    ...opens(
      flag('content.showSpec', '显示规格', false),
      size('content.specSize', '规格字号', 10, 'pt', [8, 16]),
    ),
    ...opens(
      idle(flag('content.showBarcode', '显示条形码', false)),
      size('content.barcodeHeight', '条码高度', 30, 'px', [20, 60]),
    ),
    ...opens(
      idle(flag('content.showQRCode', '显示二维码', false)),
      size('content.qrcodeSize', '二维码大小', 60, 'px', [40, 100, 10]),
    ),
    ...opens(
      flag('content.showDate', '显示日期', false),
      size('content.dateSize', '日期字号', 8, 'pt', [6, 12]),
    ),
  ],
  字体设置: [fontFamily, fontBold],
  布局设置: [
    size('padding', '内边距', 3, 'mm', [2, 10]),
    size('lineSpacing', '行间距', 2, 'mm', [2, 10]),
    choice('textAlign', '对齐方式', 'center', alignments),
  ],
  边框设置: opens(
    flag('showBorder', '显示边框', true),
    idle(
      choice(
        'borderStyle',
        '边框样式',
        'solid',
        choicesOf({ solid: '实线', dashed: '虚线', dotted: '点线' }),
      ),
    ),
    size('borderWidth', '边框宽度', 1, 'px', [1, 3]),
  ),
}

/**
 * Keyed by TemplateKind, so a further type in PrintTemplate won't compile until it has sections
 * here.
 */
export const templateSections: Record<TemplateKind, Sections> = { receipt, kitchen, label }
