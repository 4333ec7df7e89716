import { placeholder } from './unbuilt'

export const diagnosticsHandlers = {
  'log:cleanOldErrors': placeholder,
  'log:getErrorLogs': placeholder,
  'log:openErrorLogDir': placeholder,
  'log:upload': placeholder,
  'log:uploadError': placeholder,
  'network:check': placeholder,
  'updater:check': placeholder,
  'updater:getVersion': placeholder,
}
