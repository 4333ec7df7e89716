import { placeholder } from './unbuilt'

export const printHistoryHandlers = {
  'print:addHistory': placeholder,
  'print:addToQueue': placeholder,
  'print:cleanHistory': placeholder,
  'print:cleanQueue': placeholder,
  'print:deleteQueue': placeholder,
  'print:diagnoseDatabase': placeholder,
  'print:forceCreateTables': placeholder,
  'print:getHistory': placeholder,
  'print:getHistoryStats': placeholder,
  'print:getQueue': placeholder,
  'print:rebuildDatabase': placeholder,
  'print:updateHistory': placeholder,
  'print:updateQueue': placeholder,
  'printer:getAllStatus': placeholder,
  'printer:updateStatus': placeholder,
}
