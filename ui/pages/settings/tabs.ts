import type { InjectionKey, Ref } from 'vue'

/** In the order of the strip; the group "all" holds every one. */
export const tabs = [
  { name: 'monitor', label: '系统状态', group: 'common' },
  { name: 'store', label: '门店信息', group: 'common' },
  { name: 'system', label: '系统设置', group: 'common' },
  { name: 'cashier', label: '收银设置', group: 'common' },
  { name: 'member', label: '会员设置', group: 'advanced' },
  { name: 'fees', label: '附加费配置', group: 'advanced' },
  { name: 'customer_no', label: '顾客编号设置', group: 'advanced' },
  { name: 'customer_screen', label: '副屏设置', group: 'advanced' },
  { name: 'call_number', label: '叫号语音', group: 'advanced' },
  { name: 'logs', label: '应用日志', group: 'advanced' },
  { name: 'cloud_sync', label: '云端服务', group: 'advanced' },
  { name: 'data', label: '数据管理', group: 'advanced' },
] as const

export type Tab = (typeof tabs)[number]

export const groups = { common: '常用设置', advanced: '高级设置', all: '全部设置' }

export const activeTab: InjectionKey<Ref<Tab['name']>> = Symbol('activeTab')
