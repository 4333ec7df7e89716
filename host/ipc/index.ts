import type { Server } from 'node:http'
import { serveBridge } from '@/host/bridge/server'
import { appHandlers, notices } from './app'
import { autoLaunchHandlers } from './autoLaunchHandler'
import { backupHandlers } from './backup'
import { customerScreenHandlers } from './customerScreenHandler'
import { databaseHandlers } from './database'
import { diagnosticsHandlers } from './diagnostics'
import { fileHandlers } from './fileHandler'
import { imageHandlers } from './imageManager'
import { paymentGatewayHandlers } from './paymentGatewayHandler'
import { paymentHandlers } from './paymentHandler'
import { printHistoryHandlers } from './print-history'
import { printerHandlers } from './printer'
import { syncHandlers } from './sync'

/** Every request channel with its handler; the handler's own type is the channel's type. */
export const handlers = {
  ...appHandlers,
  ...databaseHandlers,
  ...printerHandlers,
  ...printHistoryHandlers,
  ...paymentHandlers,
  ...paymentGatewayHandlers,
  ...syncHandlers,
  ...backupHandlers,
  ...imageHandlers,
  ...customerScreenHandlers,
  ...fileHandlers,
  ...diagnosticsHandlers,
  ...autoLaunchHandlers,
}

export type Requests = typeof handlers

export function registerHandlers(server: Server): void {
  serveBridge(server, { requests: handlers, notices })
}
