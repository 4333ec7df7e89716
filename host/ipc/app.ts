import { placeholder } from './unbuilt'

export const appHandlers = {
  'app:getAppPath': placeholder,
  'app:getLogPath': placeholder,
  'app:getUserDataPath': placeholder,
  'app:getVersion': placeholder,
  'app:openLogDirectory': placeholder,
  'app:readLog': placeholder,
  'shell:openExternal': placeholder,
  'shell:openPath': placeholder,
  'window:closeCashierFullscreen': placeholder,
  'window:openCashierFullscreen': placeholder,
}
