import { tabs, type Tab } from './tabs'

/** The title and description of what can be found on each tab. */
const items: Partial<Record<Tab['name'], Record<string, string>>> = {
  store: {
    门店名称: '设置门店的显示名称',
    联系电话: '门店的联系电话',
    门店地址: '门店的详细地址',
    营业时间: '设置门店营业时间',
  },
  system: {
    货币符号: '设置金额显示的货币符号',
    税率: '设置商品税率',
    小数位数: '金额保留的小数位数',
    开机自动启动: '电脑开机时自动启动软件',
    自动锁屏: '长时间无操作自动锁屏',
    会员系统: '启用或禁用会员系统',
    库存管理: '启用或禁用库存管理',
    门店状态: '设置营业中、休息中或停业',
    界面尺寸: '调整界面字体和元素大小',
    收银台显示大小: '调整收银台菜品卡片大小',
  },
  cashier: {
    默认支付方式: '设置默认的支付方式',
    允许抹零: '结账时是否允许抹零',
    允许挂单: '是否允许挂单功能',
    允许退款: '是否允许退款操作',
    快捷金额: '设置快捷收款金额',
    微信收款码: '上传微信收款二维码',
    支付宝收款码: '上传支付宝收款二维码',
    快捷键: '启用收银台快捷键',
  },
  member: {
    生日特权: '会员生日优惠设置',
    会员积分: '启用会员积分功能',
    会员升级: '会员等级自动升级规则',
  },
  fees: {
    附加费配置: '配置服务费、餐具费等',
  },
  customer_no: {
    编号显示名称: '取餐号、顾客编号等',
    编号前缀: '设置编号前缀',
  },
  customer_screen: {
    副屏设置: '配置顾客显示屏',
  },
  call_number: {
    叫号语音: '设置叫号语音模板和音量',
  },
  data: {
    数据备份: '备份数据库',
    数据恢复: '从备份恢复数据',
    自动备份: '设置自动备份计划',
    日志保留: '设置日志保留期限',
  },
}

/** The text is taken as it was typed, with its blanks; a tab's own name finds all of its items. */
export function searchSettings(text: string) {
  const wanted = text.toLowerCase()
  if (!wanted.trim()) return []
  return tabs.flatMap((tab) =>
    Object.entries(items[tab.name] ?? {})
      .filter((item) => [...item, tab.label].some((words) => words.toLowerCase().includes(wanted)))
      .map(([title, description]) => ({ tab, title, description })),
  )
}

/** Cuts a text so that every second piece is a match. */
export const splitAtMatches = (words: string, text: string): string[] =>
  words.split(new RegExp(`(${text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&')})`, 'i'))
