import type { AppWindow } from '@/shell/windows'

const windows = new Set<AppWindow>()

/** The windows in which the staff work, as long as their pages live. */
export const tillWindows = (): AppWindow[] => [...windows]

export function joinTill(window: AppWindow): void {
  windows.add(window)
  window.on('gone', () => windows.delete(window))
  window.on('loaded', () => windows.add(window))
  window.once('closed', () => windows.delete(window))
}
