/*
 * Gives `window.mensaro` its type everywhere; nothing is created at runtime.
 */
import type { Bridge } from '@/host/bridge/bridge'

declare global {
  interface Window {
    mensaro: Bridge
  }
}

export {}
