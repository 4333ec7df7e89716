import { act } from './actions'

/** `act` for a write that every view of the tables, this window's too, has to hear of. */
export async function changeTables(action: Parameters<typeof act>[0]): Promise<boolean> {
  const done = await act(action)
  if (done) window.mensaro.table.notifyChanged()
  return done
}
