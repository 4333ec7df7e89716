import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { messageOf } from '@/common/error'
import { appDir } from '@/shell/build'

/** A printer maker's own module, which a store may have in the folder `vendor-sdk`. */
interface VendorSDKManager {
  getVendorInfo(): unknown
  checkAllSDKStatus(): Promise<unknown>
  saveConfig(config: unknown): { success: boolean; error?: string }
  discoverAllVendorDevices(): Promise<unknown>
  printTestPage(vendor: string, printerConfig: unknown): Promise<unknown>
  getMDNSInstallGuide(): unknown
  mdns: {
    checkStatus(): Promise<unknown>
    discoverPrinters(timeout: number): Promise<unknown>
  }
}

async function create(): Promise<VendorSDKManager> {
  const address = pathToFileURL(join(appDir, 'vendor-sdk', 'index.js')).href
  const module = await import(/* @vite-ignore */ address)
  return new module.VendorSDKManager()
}

/** One manager for the life of the host; without it only its own channels fail. */
export const vendorSdk = create()
vendorSdk.catch((error) => console.log('打印机厂商 SDK 不可用:', messageOf(error)))
