import { shallowReactive } from 'vue'

interface Remedy {
  text: string
  run(): Promise<unknown>
}

export interface StaffWarning {
  id: number
  message: string
  onClosed(): void
  remedy?: Remedy
}

/** Newest first. The layout shows them for as long as they are here. */
export const leftToStaff: StaffWarning[] = shallowReactive([])

let lastId = 0

function remove(warning: StaffWarning) {
  const index = leftToStaff.indexOf(warning)
  if (index >= 0) leftToStaff.splice(index, 1)
}

/**
 * For what somebody still has to put right by hand: it stays until that person closes it, or until
 * what is returned is called because it has put itself right.
 */
export function leaveToStaff(message: string, onClosed = () => {}, remedy?: Remedy): () => void {
  const warning = { id: ++lastId, message, onClosed, remedy }
  leftToStaff.unshift(warning)
  return () => remove(warning)
}

export function closeWarning(warning: StaffWarning): void {
  remove(warning)
  warning.onClosed()
}
