/*
 * Describes the application's menu as plain data, one entry per page, in the order of the array.
 * Each entry ties a route path to the right that belongs to it, and carries its icon as an
 * imported component, so a new entry needs its icon in the import as well.
 */
import {
  Box,
  Calendar,
  DataAnalysis,
  Document,
  Food,
  Grid,
  House,
  InfoFilled,
  List,
  Present,
  Printer,
  Setting,
  SetUp,
  TrendCharts,
  User,
  UserFilled,
  Wallet,
} from '@element-plus/icons-vue'
import type { Component } from 'vue'
import type { MenuCode } from '@/ui/lib/staff/permissions'

interface MenuEntry {
  title: string
  path: string
  /**
   * A misspelt right fails the type check; a misspelt path, being any string, does not.
   */
  right: MenuCode
  icon: Component
}

/**
 * Rights are written out, not derived from the path: `/combo-packages` goes with `menu_combos`.
 */
export const menu: MenuEntry[] = [
  { title: '首页', path: '/dashboard', right: 'menu_dashboard', icon: House },
  { title: '收银台', path: '/cashier', right: 'menu_cashier', icon: Wallet },
  { title: '菜品管理', path: '/dishes', right: 'menu_dishes', icon: Food },
  { title: '桌台管理', path: '/tables', right: 'menu_tables', icon: Grid },
  { title: '订单管理', path: '/orders', right: 'menu_orders', icon: List },
  { title: '会员管理', path: '/members', right: 'menu_members', icon: User },
  { title: '库存管理', path: '/inventory', right: 'menu_inventory', icon: Box },
  { title: '数据报表', path: '/reports', right: 'menu_reports', icon: DataAnalysis },
  { title: '数据统计', path: '/statistics', right: 'menu_statistics', icon: TrendCharts },
  { title: '打印管理', path: '/print', right: 'menu_print', icon: Printer },
  { title: '套餐管理', path: '/combo-packages', right: 'menu_combos', icon: SetUp },
  { title: '预订管理', path: '/reservations', right: 'menu_reservations', icon: Calendar },
  { title: '营销管理', path: '/marketing', right: 'menu_marketing', icon: Present },
  { title: '员工管理', path: '/employees', right: 'menu_employees', icon: UserFilled },
  { title: '操作日志', path: '/logs', right: 'menu_logs', icon: Document },
  { title: '系统设置', path: '/settings', right: 'menu_settings', icon: Setting },
  { title: '关于软件', path: '/about', right: 'menu_about', icon: InfoFilled },
]
