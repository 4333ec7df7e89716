/*
 * Draws QR codes and barcodes as data URLs and replaces the libraries' errors with messages for
 * the user.
 */
import JsBarcode from 'jsbarcode'
import { toDataURL, type QRCodeToDataURLOptions } from 'qrcode'
import { readDataURL } from '@/ui/core/images'

// Both libraries complain in English.
export const drawQRCode = (content: string, options: QRCodeToDataURLOptions) =>
  toDataURL(content, options).catch((cause: unknown) => {
    throw new Error('内容过长，请缩短或降低纠错级别', { cause })
  })

export function drawBarcode(content: string, options: JsBarcode.Options): Promise<string> {
  const drawing = document.createElementNS('http://www.w3.org/2000/svg', 'svg')
  let fits = true
  // With a valid callback JsBarcode reports unsuitable content instead of throwing. It calls back
  // before returning, so fits is settled for the next line. A width in the options replaces the 2.
  JsBarcode(drawing, content, { width: 2, ...options, valid: (valid) => (fits = valid) })
  if (!fits) throw new Error(`内容不符合 ${options.format} 格式`)
  return readDataURL(
    new Blob([new XMLSerializer().serializeToString(drawing)], { type: 'image/svg+xml' }),
  )
}
