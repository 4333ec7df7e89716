import { messageConfig, provideGlobalConfig } from 'element-plus'
import zhCn from 'element-plus/es/locale/lang/zh-cn'
import { stopAccidents } from './accidents'
import 'element-plus/dist/index.css'
import { createPinia } from 'pinia'
import { createApp } from 'vue'
import { RouterView } from 'vue-router'
import { focusMarkedFields, markCoveredPage } from '@/ui/core/dialogs'
import { onHostEvent } from '@/ui/core/events'
import { forgetMissingImages } from '@/ui/core/images'
import { createLogger } from '@/ui/core/log'
import { refreshDeviceNo } from '@/ui/core/orderNo'
import { showStartFailure, watchComponents, watchWindow } from './failures'
import { acceptChineseStops, holdMarkedForms, selectOnFocus } from './numberFields'
import { createAppRouter } from './router'
import './theme.css'
import { applyStoredUiScale } from '@/ui/core/uiScale'

const log = createLogger('App')

watchWindow()
log.debug('=== Frontend Application Starting ===', {
  time: new Date().toISOString(),
  userAgent: navigator.userAgent,
  bridge: window.mensaro?.process ?? false,
  window: `${innerWidth} x ${innerHeight}`,
})

try {
  const app = createApp(RouterView)
  watchComponents(app)
  provideGlobalConfig({ locale: zhCn }, app, true)
  // The same words again count up in one box, so that a busy cashier still sees the page. The
  // corner is free of what comes next: dialogs stand in the middle, totals and buttons to the right.
  Object.assign(messageConfig, { grouping: true, placement: 'bottom-left', duration: 4000 })
  focusMarkedFields()
  markCoveredPage()
  stopAccidents()
  selectOnFocus()
  acceptChineseStops()
  holdMarkedForms()
  // A till that was set up from a backup fetches its pictures, whichever page is open meanwhile.
  onHostEvent('dish:changed', forgetMissingImages)
  void applyStoredUiScale()
  // The router asks at once who is signed in.
  app.use(createPinia())
  app.use(createAppRouter())
  app.mount('#app')
  void refreshDeviceNo()
  log.debug('=== Application Mounted Successfully ===', new Date().toISOString())
} catch (error) {
  showStartFailure(error)
}
