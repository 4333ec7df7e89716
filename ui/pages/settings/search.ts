import { tabs, type Tab } from './tabs'

/** The title and description of what can be found on each tab. */
const items: Partial<Record<Tab['name'], Record<string, [string, string]>>> = {
  store: {
    'store-name': ['门店名称', '设置门店的显示名称'],
    'store-phone': ['联系电话', '门店的联系电话'],
    'store-address': ['门店地址', '门店的详细地址'],
    'business-hours': ['营业时间', '设置门店营业时间'],
  },
  system: {
    'currency-symbol': ['货币符号', '设置金额显示的货币符号'],
    'tax-rate': ['税率', '设置商品税率'],
    'decimal-places': ['小数位数', '金额保留的小数位数'],
    'auto-launch': ['开机自动启动', '电脑开机时自动启动软件'],
    'auto-lock': ['自动锁屏', '长时间无操作自动锁屏'],
    'enable-member': ['会员系统', '启用或禁用会员系统'],
    'enable-stock': ['库存管理', '启用或禁用库存管理'],
    'store-status': ['门店状态', '设置营业中、休息中或停业'],
    'font-size': ['界面尺寸', '调整界面字体和元素大小'],
    'cashier-size': ['收银台显示大小', '调整收银台菜品卡片大小'],
  },
  cashier: {
    'default-payment': ['默认支付方式', '设置默认的支付方式'],
    'allow-wipe-zero': ['允许抹零', '结账时是否允许抹零'],
    'allow-pending': ['允许挂单', '是否允许挂单功能'],
    'allow-refund': ['允许退款', '是否允许退款操作'],
    'quick-amounts': ['快捷金额', '设置快捷收款金额'],
    'wechat-qrcode': ['微信收款码', '上传微信收款二维码'],
    'alipay-qrcode': ['支付宝收款码', '上传支付宝收款二维码'],
    'enable-hotkey': ['快捷键', '启用收银台快捷键'],
  },
  member: {
    'birthday-privilege': ['生日特权', '会员生日优惠设置'],
    'enable-points': ['会员积分', '启用会员积分功能'],
    'member-upgrade': ['会员升级', '会员等级自动升级规则'],
  },
  fees: {
    'additional-fees': ['附加费配置', '配置服务费、餐具费等'],
  },
  customer_no: {
    'customer-no-label': ['编号显示名称', '取餐号、顾客编号等'],
    'customer-no-prefix': ['编号前缀', '设置编号前缀'],
  },
  customer_screen: {
    'customer-screen': ['副屏设置', '配置顾客显示屏'],
  },
  call_number: {
    'call-number-voice': ['叫号语音', '设置叫号语音模板和音量'],
  },
  data: {
    backup: ['数据备份', '备份数据库'],
    restore: ['数据恢复', '从备份恢复数据'],
    'auto-backup': ['自动备份', '设置自动备份计划'],
    'log-retention': ['日志保留', '设置日志保留期限'],
  },
}

/** The text is taken as it was typed, with its blanks; a tab's own name finds all of its items. */
export function searchSettings(text: string) {
  const wanted = text.toLowerCase()
  if (!wanted.trim()) return []
  return tabs.flatMap((tab) =>
    Object.entries(items[tab.name] ?? {})
      .map(([id, [title, description]]) => ({ id, tab, title, description }))
      .filter(({ title, description }) =>
        [title, description, tab.label].some((words) => words.toLowerCase().includes(wanted)),
      ),
  )
}

/** Cuts a text so that every second piece is a match. */
export const splitAtMatches = (words: string, text: string): string[] =>
  words.split(new RegExp(`(${text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'i'))
