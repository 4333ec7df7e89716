/*
 * Describes the columns of the exported lists as data: header, record key, width and, where
 * needed, a format that turns the stored value into the cell. The small format builders at the top
 * are combined into the lists below, and the row builders call each format with the value and the
 * whole record. A column with a format decides for itself what a zero or a missing value becomes,
 * as the row builders apply their own defaults only to columns without one. The order of a list is
 * the order of the output. Some column objects stand in several lists, so they must not be changed
 * in place.
 */
import { parseJson } from '@/common/json'
import { formatAmount, yuanText } from '@/common/money'
import { formatStoredTime, inTenths } from '@/ui/lib/format'
import { orderPayMethodLabels, shortPayMethodLabels } from '@/ui/lib/payMethods'
import type { CellValue, ExportColumn } from './exportColumns'

/**
 * Fits ExportColumn although that hands over an unknown value, because TypeScript compares the
 * parameters of methods loosely. Nothing checks the value at run time, hence the Number and String
 * calls below.
 */
type Format = (value: CellValue) => CellValue

/**
 * Replaces whatever is falsy, so 0 and an empty text as well as null. With a fallback of 0 it
 * keeps a zero visible in a workbook, where a column without a format would leave the cell empty.
 */
const orElse =
  (fallback: CellValue): Format =>
  (value) =>
    value || fallback

/**
 * For texts only: a numeric 0 would turn into a dash too.
 */
const orDash = orElse('-')

/** A value without a label stands as it is. */
const labelled =
  (labels: Record<string, string>, fallback = ''): Format =>
  (value) =>
    value ? (labels[String(value)] ?? value) : fallback

/** Text for a flag that is 1 when it is on. */
const flag =
  (on: string, off: string): Format =>
  (value) =>
    Number(value) === 1 ? on : off

/**
 * Carries no yuan sign, unlike money. The cast has no effect at run time, so a null reaches
 * formatAmount as it is.
 */
const amount = (value: CellValue) => formatAmount(value as number)

const money: Format = (value) => yuanText(value as number)

/**
 * Tests the value as a number, so the text "0.00", which orElse would let through, gets the
 * fallback, and so does text that is no number. The inner format still receives the value as
 * stored, not the converted number.
 */
const ifNonZero =
  (format: Format, fallback = '-'): Format =>
  (value) =>
    Number(value) ? format(value) : fallback

/**
 * A rate is the fraction of the price that is still paid, so 1 or more means no discount. The null
 * check has to come first: Number(null) is 0 and would pass for a real rate.
 */
const discount: Format = (value) =>
  value == null || Number(value) >= 1 ? '无折扣' : `${inTenths(Number(value))}折`

/**
 * Tags are stored as the JSON text of an array: ["a","b"] becomes a,b. Other valid JSON, such as
 * {}, gives an empty cell rather than raw syntax.
 */
function tagNames(stored: CellValue): string {
  if (!stored) return ''
  const tags = parseJson(String(stored))
  // Text that doesn't parse, such as 招牌, is taken for the tag itself and kept.
  if (tags === undefined) return String(stored)
  return Array.isArray(tags) ? tags.join(',') : ''
}

/**
 * One object for several lists, which the short member set leaves out by its key. The dish list
 * has a remark column of its own that stays empty instead of showing a dash.
 */
const remark: ExportColumn = { header: '备注', key: 'remark', width: 30, format: orDash }

/**
 * A status without an entry is shown as its raw code, since labelled falls back on the value.
 */
export const orderStatusLabels: Record<string, string> = {
  pending: '挂单中',
  confirmed: '已确认',
  completed: '已完成',
  partial_refunded: '部分退款',
  refunded: '已退款',
  cancelled: '已取消',
  merged: '已并台',
  split: '已拆台',
}

/**
 * What the discount column reads from the record beside its own value. A list that hasn't read the
 * reduction leaves it undefined, and discount_amount is used instead.
 */
interface Reduced {
  reduction?: number
  wipe_zero_amount?: number | null
}

/**
 * The rounding-off has its own column, so it is taken out of the reduction to avoid showing it
 * twice: 10.5 less 0.5 gives ¥10.00. Math.max keeps the result from going below zero when more was
 * rounded off than reduced.
 */
export const orderColumns: ExportColumn[] = [
  { header: '订单号', key: 'order_no', width: 20 },
  { header: '桌台', key: 'table_number', width: 10, format: orElse('外带') },
  { header: '会员', key: 'member_name', width: 12, format: orElse('散客') },
  { header: '菜品数', key: 'item_count', width: 10 },
  { header: '原价', key: 'original_amount', width: 12, format: money },
  { header: '折扣率', key: 'discount_rate', width: 10, format: discount },
  {
    header: '优惠金额',
    key: 'discount_amount',
    width: 12,
    // Promotions and coupons are in the reduction alone, where the list has read it.
    format: (value: CellValue, { reduction, wipe_zero_amount: wiped }: Reduced) =>
      money(reduction == null ? value : Math.max(0, reduction - Number(wiped ?? 0))),
  },
  { header: '抹零', key: 'wipe_zero_amount', width: 10, format: money },
  { header: '实收金额', key: 'final_amount', width: 12, format: money },
  {
    header: '支付方式',
    key: 'payment_method',
    altKey: 'pay_method',
    width: 12,
    format: labelled(orderPayMethodLabels, '-'),
  },
  { header: '状态', key: 'status', width: 10, format: labelled(orderStatusLabels) },
  { header: '下单时间', key: 'order_time', width: 20 },
  { header: '支付时间', key: 'pay_time', width: 20, format: orDash },
  remark,
]

/**
 * Points and visits have no format, so a 0 leaves their workbook cells empty, while a balance of 0
 * still passes through money. The short member set is cut from this list by key, so a column added
 * here appears there too.
 */
export const memberColumns: ExportColumn[] = [
  { header: '会员编号', key: 'id', width: 15 },
  { header: '姓名', key: 'name', width: 12 },
  { header: '手机号', key: 'phone', width: 15 },
  {
    header: '性别',
    key: 'gender',
    width: 8,
    // A missing gender becomes the text "undefined" or "null", which has no entry and so gives 未知.
    // Unlike with labelled, an unlisted value is not shown raw.
    format: (value) => ({ male: '男', female: '女' })[String(value)] ?? '未知',
  },
  { header: '会员等级', key: 'level_name', width: 12 },
  { header: '余额', key: 'balance', width: 12, format: money },
  { header: '积分', key: 'points', width: 10 },
  { header: '累计消费', key: 'total_consume', width: 12, format: money },
  { header: '消费次数', key: 'visit_count', width: 10 },
  { header: '状态', key: 'status', width: 10, format: flag('正常', '禁用') },
  { header: '生日', key: 'birthday', width: 12, format: orDash },
  { header: '注册时间', key: 'created_at', width: 20 },
  remark,
]

/**
 * The keys must match the record's fields exactly: a misspelt one raises no error and only leaves
 * its cells empty, or showing a dash where orDash is set.
 */
export const logColumns: ExportColumn[] = [
  { header: 'ID', key: 'id', width: 8 },
  { header: '操作模块', key: 'module', width: 15 },
  { header: '操作类型', key: 'action', width: 12 },
  { header: '操作内容', key: 'details', width: 40 },
  { header: '操作人', key: 'employee_name', width: 12 },
  { header: 'IP地址', key: 'ip_address', width: 15, format: orDash },
  { header: '操作时间', key: 'created_at', width: 20 },
]

export const printTypeLabels: Record<string, string> = {
  receipt: '收银小票',
  kitchen: '厨房单',
  label: '标签',
}

export const printModeLabels: Record<string, string> = {
  escpos: 'ESC/POS',
  html: 'HTML',
  cloud: '云打印',
}

export const printStatusLabels: Record<string, string> = {
  success: '成功',
  failed: '失败',
  pending: '处理中',
}

/**
 * The copies use ?? so that a stored 0 stays 0 and only a missing count becomes 1, whereas a
 * duration of 0 shows a dash. formatStoredTime is passed directly and so gets the record as a
 * second argument; an optional second parameter added to it would receive that record.
 */
export const printHistoryColumns: ExportColumn[] = [
  { header: 'ID', key: 'id', width: 8 },
  { header: '打印机', key: 'printer_name', width: 18, format: orElse('未知') },
  {
    header: '类型',
    key: 'print_type',
    width: 12,
    format: labelled(printTypeLabels),
  },
  { header: '订单号', key: 'order_no', width: 18, format: orDash },
  { header: '桌台号', key: 'table_no', width: 10, format: orDash },
  {
    header: '打印方式',
    key: 'print_mode',
    width: 12,
    format: labelled(printModeLabels),
  },
  {
    header: '状态',
    key: 'status',
    width: 10,
    format: labelled(printStatusLabels),
  },
  { header: '份数', key: 'copies', width: 8, format: (value: CellValue) => value ?? 1 },
  { header: '耗时', key: 'duration', width: 12, format: ifNonZero((value) => `${value}ms`) },
  { header: '时间', key: 'created_at', width: 20, format: formatStoredTime },
  { header: '错误信息', key: 'error_message', width: 30, format: orDash },
]

/** Laid out like the import template, so that an export can be imported again. */
export const dishColumns: ExportColumn[] = [
  { header: '菜品名称*', key: 'name', width: 20 },
  { header: '分类名称*', key: 'category_name', width: 15 },
  { header: '价格*', key: 'price', width: 10, format: amount },
  { header: '成本价', key: 'cost_price', width: 10, format: ifNonZero(amount, '') },
  { header: '单位', key: 'unit', width: 10, format: orElse('份') },
  { header: '启用库存', key: 'stock_enabled', width: 10, format: flag('是', '否') },
  { header: '库存数量', key: 'stock', width: 10, format: orElse(0) },
  { header: '标签', key: 'tags', width: 20, format: tagNames },
  {
    header: '规格模式',
    key: 'spec_mode',
    width: 10,
    // Only the exact text "multi" counts; a missing mode is shown as a single specification.
    format: (value) => (value === 'multi' ? '多规格' : '单规格'),
  },
  { header: '排序', key: 'sort', width: 8, format: orElse(0) },
  { header: '状态', key: 'status', width: 10, format: flag('在售', '沽清') },
  { header: '描述', key: 'description', width: 30, format: orElse('') },
  { header: '备注', key: 'remark', width: 30, format: orElse('') },
]

/**
 * A function because the threshold belongs to the whole export and not to a record: each row shows
 * the same warning value, even if the record has a warning_threshold of its own.
 */
export const inventoryColumns = (threshold: number, low = '库存不足'): ExportColumn[] => [
  { header: '菜品名称', key: 'name', width: 20 },
  { header: '分类', key: 'category_name', width: 15 },
  { header: '当前库存', key: 'stock', width: 12, format: orElse(0) },
  { header: '库存预警值', key: 'warning_threshold', width: 12, format: () => threshold },
  {
    header: '库存状态',
    key: 'stock_status',
    width: 12,
    // Ignores the value under stock_status, which the record needn't have, and works from the
    // stock itself. A null stock counts as 0.
    format(_, { stock }: { stock?: number | null }) {
      // Has to come before the threshold test, which a stock of 0 would usually pass as well. With
      // a threshold of 5, 0 is 缺货, 5 is still low and 5.5 is 正常.
      if (Number(stock) <= 0) return '缺货'
      return Number(stock) <= threshold ? low : '正常'
    },
  },
  { header: '单位', key: 'unit', width: 10, format: orElse('份') },
  { header: '售价', key: 'price', width: 12, format: money },
  { header: '成本价', key: 'cost_price', width: 12, format: ifNonZero(money) },
  { header: '更新时间', key: 'updated_at', width: 20 },
]

/** The stock page's export, which names no threshold and has its own word for a low stock. */
export const stockPageColumns = (threshold: number): ExportColumn[] =>
  inventoryColumns(threshold, '库存偏低').filter(({ key }) => key !== 'warning_threshold')

/**
 * A missing status gives an empty cell, an unlisted one its raw code. A deposit of 0 shows a dash
 * instead of an amount.
 */
export const reservationColumns: ExportColumn[] = [
  { header: '预订编号', key: 'reservation_no', width: 18 },
  { header: '桌台', key: 'table_name', width: 12 },
  { header: '客户姓名', key: 'customer_name', width: 12 },
  { header: '联系电话', key: 'customer_phone', width: 15 },
  { header: '预订日期', key: 'reservation_date', width: 12 },
  { header: '预订时间', key: 'reservation_time', width: 10 },
  { header: '用餐人数', key: 'guest_count', width: 10 },
  { header: '定金', key: 'deposit', width: 12, format: ifNonZero(money) },
  {
    header: '状态',
    key: 'status',
    width: 10,
    format: labelled({
      pending: '待确认',
      confirmed: '已确认',
      arrived: '已到店',
      completed: '已完成',
      cancelled: '已取消',
      no_show: '未到店',
    }),
  },
  remark,
  { header: '创建时间', key: 'created_at', width: 20 },
]

export const employeeColumns: ExportColumn[] = [
  { header: '员工姓名', key: 'name', width: 12 },
  { header: '用户名', key: 'username', width: 15 },
  {
    header: '角色',
    key: 'role',
    width: 12,
    format: labelled({ admin: '管理员', manager: '店长', cashier: '收银员', waiter: '服务员' }),
  },
  { header: '手机号', key: 'phone', width: 15, format: orDash },
  { header: '状态', key: 'status', width: 10, format: flag('在职', '离职') },
  { header: '入职日期', key: 'hire_date', width: 12, format: orDash },
  { header: '创建时间', key: 'created_at', width: 20 },
  remark,
]

/**
 * A missing type counts as 普通桌, but an unlisted one is shown as stored. The fee rate is already in
 * percent and isn't multiplied: 10 becomes 10%.
 */
export const tableColumns: ExportColumn[] = [
  { header: '桌台编号', key: 'number', width: 12 },
  { header: '桌台名称', key: 'name', width: 15 },
  {
    header: '桌台类型',
    key: 'type',
    width: 12,
    format: labelled({ normal: '普通桌', box: '包厢', bar: '吧台', outdoor: '户外' }, '普通桌'),
  },
  { header: '容纳人数', key: 'capacity', width: 10 },
  { header: '最低消费', key: 'min_consumption', width: 12, format: ifNonZero(money) },
  {
    header: '服务费率',
    key: 'service_fee_rate',
    width: 10,
    format: ifNonZero((value) => `${value}%`),
  },
  { header: '状态', key: 'status', width: 10, format: flag('可用', '停用') },
  { header: '排序', key: 'sort', width: 8 },
  remark,
]

/**
 * The first four columns are also the start of comboPageColumns, which takes them by position.
 */
export const comboColumns: ExportColumn[] = [
  { header: '套餐名称', key: 'name', width: 20 },
  { header: '套餐价格', key: 'price', width: 12, format: money },
  { header: '包含菜品数', key: 'item_count', width: 12, format: orElse(0) },
  { header: '状态', key: 'status', width: 10, format: flag('启用', '禁用') },
  { header: '参与营销', key: 'allow_marketing', width: 10, format: flag('是', '否') },
  { header: '描述', key: 'description', width: 30, format: orDash },
  { header: '创建时间', key: 'created_at', width: 20 },
]

/**
 * The slice takes name, price, item count and status. A column inserted among these in
 * comboColumns would push the status out here.
 */
export const comboPageColumns: ExportColumn[] = [
  ...comboColumns.slice(0, 4),
  { header: '描述', key: 'description', width: 30, format: orDash },
  { header: '排序', key: 'sort', width: 8, format: orElse(0) },
  { header: '参与营销', key: 'allow_marketing', width: 10, format: flag('是', '否') },
  { header: '创建时间', key: 'created_at', width: 20 },
]

export const shiftColumns: ExportColumn[] = [
  { header: '交班编号', key: 'shift_no', width: 18 },
  { header: '员工', key: 'employee_name', width: 12 },
  {
    header: '班次',
    key: 'shift_type',
    width: 10,
    // Anything but "day" or "night", a missing type included, is shown as 全天.
    format: (value) => ({ day: '早班', night: '晚班' })[String(value)] ?? '全天',
  },
  { header: '开始时间', key: 'start_time', width: 20 },
  { header: '结束时间', key: 'end_time', width: 20 },
  { header: '订单数', key: 'order_count', width: 10 },
  { header: '营业额', key: 'total_amount', width: 12, format: money },
  { header: '现金收款', key: 'cash_amount', width: 12, format: money },
  { header: '微信收款', key: 'wechat_amount', width: 12, format: money },
  { header: '支付宝收款', key: 'alipay_amount', width: 12, format: money },
  remark,
]

/**
 * The method is read from payment_method, and from pay_method only when the first is null or
 * undefined; an empty text doesn't fall through. With neither, the cell stays empty, where the
 * order list shows a dash.
 */
export const paymentColumns: ExportColumn[] = [
  { header: '流水号', key: 'transaction_no', width: 22 },
  { header: '订单号', key: 'order_no', width: 20 },
  {
    header: '支付方式',
    key: 'payment_method',
    altKey: 'pay_method',
    width: 12,
    format: labelled(shortPayMethodLabels),
  },
  { header: '金额', key: 'amount', width: 12, format: money },
  {
    header: '状态',
    key: 'status',
    width: 10,
    format: labelled({ pending: '处理中', success: '成功', failed: '失败', refunded: '已退款' }),
  },
  { header: '第三方流水号', key: 'trade_no', width: 25, format: orDash },
  { header: '支付时间', key: 'pay_time', width: 20 },
  remark,
]

/**
 * Returns a new array and leaves the full list untouched. A key that matches nothing is passed
 * over silently, so renaming a column's key would bring it back into the short set.
 */
const without = (columns: ExportColumn[], ...keys: string[]) =>
  columns.filter(({ key }) => !keys.includes(key))

/**
 * Members and logs are derived from their full lists and follow changes there; orders, dishes and
 * inventory are written out and must be changed here as well. The derived sets are built while the
 * module loads, so this has to stand below the lists and the helper it uses.
 */
const shortColumns: Record<string, ExportColumn[]> = {
  orders: [
    { header: '订单号', key: 'order_no', width: 20 },
    { header: '桌台', key: 'table_number', width: 10, format: orElse('外带') },
    { header: '会员', key: 'member_name', width: 12, format: orElse('散客') },
    { header: '菜品数', key: 'item_count', width: 10 },
    { header: '原价', key: 'original_amount', width: 12, format: money },
    { header: '实收金额', key: 'final_amount', width: 12, format: money },
    { header: '支付方式', key: 'payment_method', altKey: 'pay_method', width: 12 },
    { header: '状态', key: 'status', width: 10 },
    { header: '下单时间', key: 'order_time', width: 20 },
  ],
  members: without(memberColumns, 'gender', 'visit_count', 'birthday', 'created_at', 'remark'),
  dishes: [
    { header: '菜品名称', key: 'name', width: 20 },
    { header: '分类', key: 'category_name', width: 15 },
    { header: '价格', key: 'price', width: 10, format: money },
    { header: '库存', key: 'stock', width: 10 },
    { header: '状态', key: 'status', width: 10, format: flag('在售', '沽清') },
  ],
  inventory: [
    { header: '菜品名称', key: 'name', width: 20 },
    { header: '分类', key: 'category_name', width: 15 },
    { header: '当前库存', key: 'stock', width: 12 },
    { header: '单位', key: 'unit', width: 10 },
  ],
  logs: without(logColumns, 'ip_address'),
}

/** The shorter sets of columns, by the kind of list. */
export const getColumnsForDataType = (type: string): ExportColumn[] => shortColumns[type] ?? []
