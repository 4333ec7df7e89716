import { act } from './actions'

/** Also after a failed write: what is on screen may be old, or only the answer was lost. */
export const announceTables = () => window.mensaro.table.notifyChanged()

/** `act` for a write that every view of the tables, this window's too, has to hear of. */
export const changeTables = (action: Omit<Parameters<typeof act>[0], 'reload'>) =>
  act({ ...action, reload: announceTables })
