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
  console.log('[IPC] 注册自动启动处理器...')
  console.log('[IPC] 注册文件处理器...')
  serveBridge(server, { requests: handlers, notices })
  console.log('数据库 IPC 处理器已注册')
  console.log('图片管理 IPC 处理器已注册')
  console.log('✅ 打印 IPC 处理器已注册：系统打印、ESC/POS、标签、云打印')
  console.log('✅ 支付 IPC 处理器注册成功（网关版）')
  console.log('[PaymentGateway] IPC handlers registered')
  console.log('[IPC] ✓ 自动启动处理器注册完成')
  console.log('[IPC] ✓ 文件处理器注册完成')
}
