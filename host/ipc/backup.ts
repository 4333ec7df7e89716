import { placeholder } from './unbuilt'

export const backupHandlers = {
  'autoBackup:cleanup': placeholder,
  'autoBackup:getConfig': placeholder,
  'autoBackup:getStats': placeholder,
  'autoBackup:trigger': placeholder,
  'autoBackup:updateConfig': placeholder,
  'backup:create': placeholder,
  'backup:createSql': placeholder,
  'backup:db-info': placeholder,
  'backup:delete': placeholder,
  'backup:export': placeholder,
  'backup:import': placeholder,
  'backup:list': placeholder,
  'backup:restore': placeholder,
  'backup:restoreSql': placeholder,
}
