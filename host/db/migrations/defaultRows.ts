/*
 * Seeds a store with the rows it starts from: member levels, tags, units, fees, print templates,
 * settings, an admin account and dish categories. The constants hold the larger sets of data, with
 * the templates as plain objects that become JSON text on insertion. `insertDefaultRows` goes
 * through the tables with two local helpers that look first and insert afterwards, so a second run
 * leaves filled tables alone. The tables must exist before the call. It opens no transaction
 * itself, so after a failure the earlier groups stay unless the caller has one around it.
 */
import type { SqlValue } from '@/common/sql'
import type { Connection } from '@/host/db/connection'
import { initialAdminPassword, plainDigest } from '@/host/db/initialPasswords'
import { addSetting, type SettingRow } from './helpers'

const simpleReceipt = {
  header: { showLogo: false, showStoreName: true, showWelcome: false, welcomeText: '' },
  body: {
    showOrderNo: true,
    showCustomerNo: true,
    showTableNo: true,
    showTime: true,
    showItems: true,
    showItemRemark: false,
  },
  footer: { showTotal: true, showPayMethod: false, showThanks: true, thanksText: '谢谢惠顾！' },
  fontSize: 12,
  width: 300,
}

/**
 * Stored with is_default 1, unlike the simple and the detailed receipt.
 */
const standardReceipt = {
  header: { showLogo: false, showStoreName: true, showWelcome: true, welcomeText: '欢迎光临' },
  body: {
    showOrderNo: true,
    showCustomerNo: true,
    showTableNo: true,
    showTime: true,
    showItems: true,
    showItemRemark: true,
    showMember: true,
  },
  footer: {
    showTotal: true,
    showPayMethod: true,
    showDiscount: true,
    showThanks: true,
    thanksText: '谢谢惠顾，欢迎再次光临！',
  },
  fontSize: 12,
  width: 300,
}

const detailedReceipt = {
  header: {
    showLogo: false,
    showStoreName: true,
    showAddress: true,
    showPhone: true,
    showWelcome: true,
    welcomeText: '欢迎光临',
  },
  body: {
    showOrderNo: true,
    showCustomerNo: true,
    showTableNo: true,
    showWaiter: true,
    showTime: true,
    showItems: true,
    showItemRemark: true,
    showItemPrice: true,
    showMember: true,
  },
  footer: {
    showSubtotal: true,
    showDiscount: true,
    showServiceFee: true,
    showTotal: true,
    showPayMethod: true,
    showChange: true,
    showThanks: true,
    thanksText: '谢谢惠顾，欢迎再次光临！',
    showFooter: true,
    footerText: '如有问题请及时联系我们',
  },
  fontSize: 12,
  width: 300,
}

/**
 * Carries quantities and remarks but no prices or totals, in a larger font than the receipts: 14
 * against 12.
 */
const kitchenTicket = {
  header: {
    showTitle: true,
    title: '厨房单',
    showOrderNo: true,
    showCustomerNo: true,
    showTableNo: true,
    showTime: true,
  },
  body: { showItems: true, showQuantity: true, showRemark: true, highlightNew: true },
  footer: { showPrintTime: true },
  fontSize: 14,
  width: 300,
  printCopies: 1,
}

/**
 * Also the base of the vertical label: a value changed here changes there too, unless that one
 * overrides it.
 */
const horizontalLabel = {
  labelWidth: 70,
  labelHeight: 40,
  orientation: 'horizontal',
  content: {
    showDishName: true,
    dishNameSize: 18,
    dishNameBold: true,
    showCustomerNo: true,
    customerNoSize: 14,
    customerNoBold: true,
    showPrice: true,
    priceSize: 16,
    priceBold: true,
    pricePrefix: '￥',
    showCategory: true,
    categorySize: 10,
    showSpec: false,
    specSize: 10,
    showBarcode: false,
    barcodeHeight: 30,
    showQRCode: false,
    qrcodeSize: 60,
    showDate: true,
    dateSize: 8,
  },
  padding: 3,
  lineSpacing: 2,
  textAlign: 'left',
  showBorder: true,
  borderStyle: 'solid',
  borderWidth: 1,
}

/**
 * Later keys win over the spread ones. `content` needs a spread of its own, since the outer one is
 * shallow and the new object would drop all fields that it does not name. So dishNameSize goes
 * from 18 to 14, while dishNameBold stays true.
 */
const verticalLabel = {
  ...horizontalLabel,
  labelWidth: 40,
  labelHeight: 60,
  orientation: 'vertical',
  content: {
    ...horizontalLabel.content,
    dishNameSize: 14,
    customerNoSize: 12,
    priceSize: 18,
    showCategory: false,
    showQRCode: true,
    qrcodeSize: 80,
    showDate: false,
  },
  padding: 4,
  lineSpacing: 3,
  textAlign: 'center',
}

/**
 * The label has to stay first: its key alone decides whether this group is inserted. Values are
 * text whatever their type says, so the sequences start at '0' and not at 0.
 */
const customerNoSettings: SettingRow[] = [
  ['customer_no_label', '取餐号', 'string', '顾客编号的显示名称'],
  ['customer_no_prefix_walk_in', 'A', 'string', '散客编号前缀'],
  ['customer_no_prefix_member', 'M', 'string', '会员编号前缀'],
  ['customer_no_prefix_reservation', 'D', 'string', '预订编号前缀'],
  ['customer_no_last_date', '', 'string', '上次生成顾客编号的日期'],
  ['customer_no_sequence_walk_in', '0', 'number', '当日散客编号序列'],
  ['customer_no_sequence_member', '0', 'number', '当日会员编号序列'],
  ['customer_no_sequence_reservation', '0', 'number', '当日预订编号序列'],
]

/**
 * `store_name` has to stay first, as the key that stands for the whole group. Booleans are written
 * '1' and '0'. The discount limits count in tenths of the price, so 5 is half price, whereas a
 * member level stores 0.9 for the same unit's 9.
 */
const storeSettings: SettingRow[] = [
  ['store_name', '我的餐厅', 'string', '门店名称'],
  ['store_address', '', 'string', '门店地址'],
  ['store_phone', '', 'string', '联系电话'],
  ['store_logo', '', 'string', '门店Logo'],
  ['store_status', 'open', 'string', '门店状态：open/休息中/停业'],
  ['business_hours', '09:00-22:00', 'string', '营业时间'],
  ['enable_points', '1', 'boolean', '启用积分系统'],
  ['enable_service_fee', '0', 'boolean', '启用服务费'],
  ['discount_min', '5', 'number', '最低折扣（折）'],
  ['discount_max', '10', 'number', '最高折扣（折）'],
  ['wipe_zero_rule', 'round', 'string', '抹零规则：round四舍五入/down只舍不入'],
  ['stock_warning_threshold', '10', 'number', '库存预警阈值'],
  ['service_fee_type', 'percent', 'string', '服务费类型：percent百分比/fixed固定金额'],
  ['service_fee_value', '10', 'number', '服务费值'],
  ['birthday_remind_days', '7', 'number', '生日提醒提前天数'],
  ['receipt_copies', '1', 'number', '小票打印份数'],
  ['font_size', '16', 'number', '字体大小'],
  ['theme', 'modern', 'string', '主题风格'],
  ['log_retention_days', '90', 'number', '日志保留天数'],
  ['cloud_provider', 'qiniu', 'string', '云存储提供商：qiniu/aliyun/tencent'],
  ['cloud_backup_enabled', '0', 'boolean', '启用云备份'],
  ['cloud_backup_frequency', 'daily', 'string', '备份频率：daily每日/realtime即时'],
]

/** Every store is born with them, under the ids from 1 on. */
export const defaultCategories = ['热菜', '凉菜', '主食', '汤类', '酒水', '小吃']

/** Fills a store's tables; whatever it already has stays as it is. */
export function insertDefaultRows(db: Connection): void {
  // Appends the LIMIT itself, so the query passed in must end without one and without a semicolon.
  const exists = (sql: string) => db.prepare(`${sql} LIMIT 1`).get() != null

  // Table and column names go into the SQL as they are and only the values are bound, so names
  // must be constants of this code. The first row sets the number of placeholders: `rows` must not
  // be empty, and each row needs one value for each column, in the same order.
  const fill = (table: string, columns: string, rows: SqlValue[][], message: string) => {
    // A single row of any kind counts as filled, so a store that kept only one unit does not get
    // the others back.
    if (exists(`SELECT 1 FROM ${table}`)) return
    const marks = rows[0].map(() => '?').join(', ')
    const insert = db.prepare(`INSERT INTO ${table} (${columns}) VALUES (${marks})`)
    for (const row of rows) insert.run(...row)
    console.log(`[Init] ${message}`)
  }

  const addSettings = (rows: SettingRow[], message: string) => {
    // Only the first key is tested. If it is there, the whole group is skipped, even where a later
    // key is missing.
    if (exists(`SELECT 1 FROM settings WHERE key = '${rows[0][0]}'`)) return
    // Keys that exist although the first one is missing keep their values, because `addSetting`
    // ignores duplicates.
    for (const row of rows) addSetting(db, row)
    console.log(`[Init] ${message}`)
  }

  // The discount is a factor on the price: 1 takes nothing off, and 0.95 makes 100 into 95.
  fill(
    'member_levels',
    'name, upgrade_amount, discount, privileges, sort',
    [
      ['普通会员', 0, 1, '基础会员权益', 1],
      ['银卡会员', 1000, 0.95, '95折优惠', 2],
      ['金卡会员', 5000, 0.9, '9折优惠，生日礼品', 3],
      ['钻石会员', 10000, 0.85, '85折优惠，专属服务', 4],
    ],
    '默认会员等级已插入',
  )
  fill(
    'dish_tags',
    'name, color, sort, status',
    [
      ['招牌菜', '#F56C6C', 1, 1],
      ['新品', '#E6A23C', 2, 1],
      ['特价', '#67C23A', 3, 1],
      ['主推', '#409EFF', 4, 1],
      ['热点', '#F56C6C', 5, 1],
    ],
    '默认菜品标签已插入',
  )
  // The sort follows the position in the list, from 1 for 份 to 8 for 克.
  fill(
    'units',
    'name, sort',
    ['份', '个', '碗', '盘', '杯', '瓶', '斤', '克'].map((name, i) => [name, i + 1]),
    '默认单位已插入',
  )
  // Percentages are whole numbers, 10 for ten percent, and fixed fees are amounts. The last
  // column, enabled, is 0 for each of them. The type is spelled 'percentage' here but 'percent' in
  // the setting service_fee_type.
  fill(
    'additional_fee_configs',
    'name, fee_type, amount, apply_to, description, sort, enabled',
    [
      ['茶水费', 'fixed', 2, 'dine_in', '每位客人收取茶水费', 1, 0],
      ['餐巾纸费', 'fixed', 1, 'all', '一次性餐巾纸费用', 2, 0],
      ['服务费', 'percentage', 10, 'dine_in', '按菜品总额的百分比收取', 3, 0],
      ['开瓶费', 'fixed', 20, 'dine_in', '自带酒水开瓶费', 4, 0],
      ['信用卡手续费', 'percentage', 3, 'all', '信用卡支付手续费', 5, 0],
      ['节假日附加费', 'percentage', 15, 'all', '节假日或高峰期附加费', 6, 0],
      ['外卖配送费', 'fixed', 5, 'takeout', '外卖配送服务费', 7, 0],
      ['政府税费', 'percentage', 6, 'all', '政府规定税费', 8, 0],
    ],
    '默认附加费配置已插入',
  )

  // Local time as text, read once so that the templates and the admin account share it. A SELECT
  // without a table yields exactly one row, hence the assertion.
  const { now } = db.prepare("SELECT datetime('now', 'localtime') AS now").get<{ now: string }>()!
  // Each type has one default: 标准版 for receipts, 厨房单 for the kitchen and the horizontal label for
  // labels.
  fill(
    'print_templates',
    'name, type, is_default, template_data, created_at',
    [
      ['简约版', 'receipt', 0, JSON.stringify(simpleReceipt), now],
      ['标准版', 'receipt', 1, JSON.stringify(standardReceipt), now],
      ['详细版', 'receipt', 0, JSON.stringify(detailedReceipt), now],
      ['厨房单', 'kitchen', 1, JSON.stringify(kitchenTicket), now],
      ['标准横向标签', 'label', 1, JSON.stringify(horizontalLabel), now],
      ['标准竖向标签', 'label', 0, JSON.stringify(verticalLabel), now],
    ],
    '默认打印模板已插入',
  )
  addSettings(customerNoSettings, '客户编号配置已插入')

  // Looks for the username and not for an empty table, so a store with other employees but no
  // admin gets the account too.
  if (!exists("SELECT 1 FROM employees WHERE username = 'admin'")) {
    // The permissions are a JSON list with "all", the form that `backfillPermissions` can leave
    // untouched through `leaveAll`.
    db.prepare(
      `INSERT INTO employees (username, password, name, role, permissions, status, created_at)
        VALUES ('admin', ?, '管理员', '老板', '["all"]', 1, ?)`,
    ).run(plainDigest(initialAdminPassword()), now)
    console.log('[Init] 默认管理员账号已创建')
  }

  // Array order decides the ids in a new table as well as the sort: 热菜 comes first with 1. The
  // parent_id is 0 for each.
  fill(
    'dish_categories',
    'name, parent_id, sort',
    defaultCategories.map((name, i) => [name, 0, i + 1]),
    '默认菜品分类已插入',
  )
  addSettings(storeSettings, '默认系统设置已插入')
}
