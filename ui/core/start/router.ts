import { ElMessage } from 'element-plus'
import {
  createRouter,
  createWebHashHistory,
  NavigationFailureType,
  type RouteLocationNormalized,
  type RouteRecordRaw,
} from 'vue-router'
import { createLogger } from '@/ui/core/log'
import { hasPermission } from '@/ui/core/staff/permissions'
import { useUserStore } from '@/ui/core/staff/user'
import type { MenuCode } from '@/ui/lib/staff/permissions'
import LoginPage from '@/ui/pages/login/LoginPage.vue'
import { report } from './failures'

const log = createLogger('Router')

declare module 'vue-router' {
  interface RouteMeta {
    title?: string
    menu?: MenuCode
    open?: boolean
  }
}

/** Each page's code, by the name of its route; it is loaded on the first visit. */
const pages = {
  Dashboard: () => import('@/ui/pages/dashboard/DashboardPage.vue'),
  Reports: () => import('@/ui/pages/reports/ReportsPage.vue'),
  Statistics: () => import('@/ui/pages/statistics/StatisticsPage.vue'),
  Cashier: () => import('@/ui/pages/cashier/CashierPage.vue'),
  Dishes: () => import('@/ui/pages/dishes/DishesPage.vue'),
  DishTags: () => import('@/ui/pages/dish-tags/DishTagsPage.vue'),
  ComboPackages: () => import('@/ui/pages/combo-packages/ComboPackagesPage.vue'),
  Inventory: () => import('@/ui/pages/inventory/InventoryPage.vue'),
  Members: () => import('@/ui/pages/members/MembersPage.vue'),
  Marketing: () => import('@/ui/pages/marketing/MarketingPage.vue'),
  Tables: () => import('@/ui/pages/tables/TablesPage.vue'),
  Reservations: () => import('@/ui/pages/reservations/ReservationsPage.vue'),
  Orders: () => import('@/ui/pages/orders/OrdersPage.vue'),
  Employees: () => import('@/ui/pages/employees/EmployeesPage.vue'),
  Print: () => import('@/ui/pages/print/PrintPage.vue'),
  Logs: () => import('@/ui/pages/logs/LogsPage.vue'),
  Notifications: () => import('@/ui/pages/notifications/NotificationsPage.vue'),
  Settings: () => import('@/ui/pages/settings/SettingsPage.vue'),
  About: () => import('@/ui/pages/about/AboutPage.vue'),
}

const page = (
  path: string,
  name: keyof typeof pages,
  title: string,
  menu?: MenuCode,
): RouteRecordRaw => ({
  path,
  name,
  component: pages[name],
  meta: { title, menu },
})

const routes: RouteRecordRaw[] = [
  {
    path: '/login',
    name: 'Login',
    component: LoginPage,
    meta: { title: '登录', open: true },
  },
  {
    path: '/',
    redirect: '/dashboard',
    component: () => import('@/ui/layout/MainLayout.vue'),
    children: [
      page('/dashboard', 'Dashboard', '首页'),
      page('/dishes', 'Dishes', '菜品管理', 'menu_dishes'),
      page('/combo-packages', 'ComboPackages', '套餐管理', 'menu_combos'),
      page('/tables', 'Tables', '桌台管理', 'menu_tables'),
      page('/cashier', 'Cashier', '收银台', 'menu_cashier'),
      page('/orders', 'Orders', '订单管理', 'menu_orders'),
      page('/members', 'Members', '会员管理', 'menu_members'),
      page('/marketing', 'Marketing', '营销管理', 'menu_marketing'),
      page('/inventory', 'Inventory', '库存管理', 'menu_inventory'),
      page('/employees', 'Employees', '员工管理', 'menu_employees'),
      page('/reports', 'Reports', '数据报表', 'menu_reports'),
      page('/statistics', 'Statistics', '数据统计', 'menu_statistics'),
      page('/print', 'Print', '打印管理', 'menu_print'),
      page('/logs', 'Logs', '操作日志', 'menu_logs'),
      page('/settings', 'Settings', '系统设置', 'menu_settings'),
      page('/dish-tags', 'DishTags', '标签管理', 'menu_dishes'),
      page('/notifications', 'Notifications', '通知中心'),
      page('/reservations', 'Reservations', '预订管理', 'menu_reservations'),
      page('/about', 'About', '关于软件', 'menu_about'),
    ],
  },
]

function guard(to: RouteLocationNormalized) {
  const user = useUserStore()
  if (user.mustChangePassword) return false

  document.title = to.meta.title ? `${to.meta.title} - Lumeno餐饮管理系统` : 'Lumeno餐饮管理'
  if (!user.isLoggedIn) return to.meta.open || '/login'
  if (to.path === '/login') return '/'
  if (to.meta.menu && !hasPermission(to.meta.menu)) {
    ElMessage.warning('您没有访问该页面的权限，请联系管理员')
    return false
  }
  return true
}

export function createAppRouter() {
  const router = createRouter({ history: createWebHashHistory(), routes })

  router.beforeEach((to) => {
    try {
      return guard(to)
    } catch (error) {
      console.error('[Router] Navigation guard error:', error)
      if (to.meta.open) return true
      console.warn('[Router] 认证检查出错，重定向到登录页')
      return '/login'
    }
  })

  router.afterEach((to, from, failure) => {
    const failed = failure && NavigationFailureType[failure.type]
    if (!failed) {
      log.debug('[Router] Navigation completed successfully to:', to.path)
    } else if (failed !== 'duplicated') {
      // Choosing another page before this one has loaded is nobody's fault.
      const write = failed === 'cancelled' ? console.info : console.error
      report('[Router] Navigation failed', { From: from.path, To: to.path, Failure: failed }, write)
    }
  })

  router.onError((error) => {
    report('[Router] Router error:', { Message: error, Stack: error?.stack })
  })

  return router
}
