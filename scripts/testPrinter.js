import { existsSync } from 'node:fs'
import { canInstallPackages, installPackages } from './systemPackages.js'

/** The driver of Debian's virtual PDF printer. */
export const driver = '/usr/share/ppd/cups-pdf/CUPS-PDF_noopt.ppd'

export const hasTestPrinter = () => existsSync(driver) && existsSync('/usr/sbin/cupsd')

/** Brings the printer on which the tests print; only where it can't be had they do without. */
export function installTestPrinter() {
  if (hasTestPrinter()) return
  if (!existsSync('/etc/debian_version') || !canInstallPackages()) {
    console.log('跳过系统打印机的测试：它们的虚拟打印机只能在 Debian 上由 root 安装')
    return
  }
  if (installPackages(['cups', 'cups-client', 'printer-driver-cups-pdf', 'ghostscript'])) return
  console.error('\n测试用的虚拟打印机安装失败，原因见上。')
  process.exit(1)
}
