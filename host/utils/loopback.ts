import { isIPv4 } from 'node:net'

/** Tests and screenshots must reach neither the network around them nor a real service. */
export const isLoopbackOnly = (): boolean => process.env.MENSARO_LOOPBACK_ONLY === '1'

/** To be called before a socket is made. A name is refused too: looking it up already sends. */
export function refuseBeyondLoopback(host: string): void {
  if (isLoopbackOnly() && !(isIPv4(host) && host.startsWith('127.'))) {
    throw new Error(`仅允许连接本机地址（MENSARO_LOOPBACK_ONLY）: ${host}`)
  }
}
