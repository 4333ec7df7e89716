import { EventEmitter } from 'node:events'

export interface PageGone {
  reason: string
  exitCode: number
}

/** Tells of every page whose process ended by itself, hidden print pages included. */
export const pageProcesses = new EventEmitter<{ gone: [PageGone] }>()
