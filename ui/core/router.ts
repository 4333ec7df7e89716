import { ElMessage } from 'element-plus'
import {
  createRouter,
  createWebHashHistory,
  isNavigationFailure,
  NavigationFailureType,
  type RouteLocationNormalized,
  type RouteRecordRaw,
} from 'vue-router'
import type { MenuCode } from '../lib/permissions'
import { report } from './failures'
import { createLogger } from './log'
import { hasPermission } from './permissions'
import { useUserStore } from './user'

const log = createLogger('Router')

declare module 'vue-router' {
  interface RouteMeta {
    title?: string
    menu?: MenuCode
    open?: boolean
  }
}

const notBuilt = () => import('../components/NotBuiltYet.vue')

const page = (
  path: string,
  name: string,
  title: string,
  menu: MenuCode | undefined,
  component: NonNullable<RouteRecordRaw['component']>,
): RouteRecordRaw => ({ path, name, component, meta: { title, menu } })

const routes: RouteRecordRaw[] = [
  {
    path: '/login',
    name: 'Login',
    component: () => import('../pages/login/LoginPage.vue'),
    meta: { title: '登录', open: true },
  },
  {
    path: '/',
    redirect: '/dashboard',
    component: () => import('../layout/MainLayout.vue'),
    children: [
      page('/dashboard', 'Dashboard', '首页', undefined, notBuilt),
      page('/dishes', 'Dishes', '菜品管理', 'menu_dishes', notBuilt),
      page('/combo-packages', 'ComboPackages', '套餐管理', 'menu_combos', notBuilt),
      page('/tables', 'Tables', '桌台管理', 'menu_tables', notBuilt),
      page('/cashier', 'Cashier', '收银台', 'menu_cashier', notBuilt),
      page('/orders', 'Orders', '订单管理', 'menu_orders', notBuilt),
      page('/members', 'Members', '会员管理', 'menu_members', notBuilt),
      page('/marketing', 'Marketing', '营销管理', 'menu_marketing', notBuilt),
      page('/inventory', 'Inventory', '库存管理', 'menu_inventory', notBuilt),
      page('/employees', 'Employees', '员工管理', 'menu_employees', notBuilt),
      page('/reports', 'Reports', '数据报表', 'menu_reports', notBuilt),
      page('/statistics', 'Statistics', '数据统计', 'menu_statistics', notBuilt),
      page('/print', 'Print', '打印管理', 'menu_print', notBuilt),
      page('/logs', 'Logs', '操作日志', 'menu_logs', notBuilt),
      page('/settings', 'Settings', '系统设置', 'menu_settings', notBuilt),
      page('/dish-tags', 'DishTags', '标签管理', 'menu_dishes', notBuilt),
      page('/notifications', 'Notifications', '通知中心', undefined, notBuilt),
      page('/reservations', 'Reservations', '预订管理', 'menu_reservations', notBuilt),
      page('/about', 'About', '关于软件', 'menu_about', notBuilt),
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
    if (!failure) {
      log.debug('[Router] Navigation completed successfully to:', to.path)
    } else if (!isNavigationFailure(failure, NavigationFailureType.duplicated)) {
      report('[Router] Navigation failed', { From: from.path, To: to.path, Failure: failure })
    }
  })

  router.onError((error) => {
    report('[Router] Router error:', { Message: error, Stack: error?.stack })
  })

  return router
}
