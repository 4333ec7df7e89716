/*
 * Holds the forms for the test pages and prints them. Pictures are made or chosen first and kept
 * in their form as data URLs; printing then builds the page from the form as it stands and sends
 * it as HTML. The combined page differs in that it draws its codes anew at each print. Errors end
 * as messages to the user.
 */
import type { QRCodeErrorCorrectionLevel } from 'qrcode'
import { reactive } from 'vue'
import { fail, failWithError, succeed } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'
import { readDataURL } from '@/ui/core/images'
import {
  barcodeTestPage,
  combinedTestPage,
  imageTestPage,
  qrCodeTestPage,
  textTestPage,
} from '@/ui/lib/printing/testPages'
import { drawBarcode, drawQRCode } from '@/ui/pages/print/codes'
import { replyOf } from '@/ui/pages/print/requests'

/** The five forms; a `picture` is the data URL of what was last chosen or drawn. */
export function useTestPages() {
  const text = reactive({
    content: '这是一个打印测试文本\n支持多行文本打印\n可以自定义字体大小、粗细和对齐方式',
    fontSize: 16,
    fontWeight: 'normal',
    textAlign: 'left',
    lineHeight: 1.5,
  })
  // The height counts only while heightMode is custom; otherwise the page is built without one.
  const image = reactive({ picture: '', width: 300, heightMode: 'auto', height: 200 })
  const qrCode = reactive({
    picture: '',
    content: 'https://www.example.com',
    size: 200,
    errorCorrectionLevel: 'M' as QRCodeErrorCorrectionLevel,
  })
  const barcode = reactive({
    picture: '',
    content: '1234567890128',
    format: 'CODE128',
    width: 400,
    height: 100,
    displayValue: true,
  })
  const combined = reactive({
    storeName: '我的餐厅',
    orderNo: `ORDER${Date.now()}`,
    amount: 88.88,
    includeQRCode: true,
    includeBarcode: true,
  })

  // If the file can't be read, the picture chosen before stays.
  async function chooseImage(file: File) {
    try {
      image.picture = await readDataURL(file)
    } catch (error) {
      failWithError('', error)
    }
  }

  // Shared by both kinds of code. The picture is replaced only once the drawing is done, so a
  // failure leaves the last one in place. Since draw is called inside the try, an error it throws
  // straight away is caught like a rejected promise, and drawBarcode does throw that way.
  async function generate(name: string, form: { picture: string }, draw: () => Promise<string>) {
    try {
      form.picture = await draw()
      succeed(`${name}生成成功`)
    } catch (error) {
      failWithError(`生成${name}失败：`, error)
    }
  }

  const generateQRCode = () =>
    generate('二维码', qrCode, () =>
      drawQRCode(qrCode.content, {
        width: qrCode.size,
        errorCorrectionLevel: qrCode.errorCorrectionLevel,
        margin: 1,
      }),
    )

  // The width is left out on purpose of the drawing call: it belongs to the page, while
  // drawBarcode has its own default for the bars.
  const generateBarcode = () => {
    const { content, format, height, displayValue } = barcode
    return generate('条形码', barcode, () =>
      drawBarcode(content, { format, height, displayValue, fontSize: 20, margin: 10 }),
    )
  }

  // The barcode comes before the QR code whatever the order of the options. The barcode holds the
  // bare number and the QR code puts ORDER: in front, so ORDER17 becomes ORDER:ORDER17. With both
  // options off the page gets an empty list.
  async function combinedPage() {
    const { orderNo, includeBarcode, includeQRCode } = combined
    const codes: string[] = []
    if (includeBarcode) codes.push(await drawBarcode(orderNo, { format: 'CODE128', height: 80 }))
    if (includeQRCode) codes.push(await drawQRCode(`ORDER:${orderNo}`, { width: 150 }))
    return combinedTestPage(combined, codes)
  }

  // The keys are both the names that print accepts and the words in its success message, so
  // renaming one changes what the user reads.
  const pages = {
    文字: () => textTestPage(text),
    图片: () =>
      imageTestPage(
        image.picture,
        image.width,
        image.heightMode === 'custom' ? image.height : undefined,
      ),
    二维码: () => qrCodeTestPage(qrCode.picture, qrCode.size, qrCode.content),
    条形码: () => barcodeTestPage(barcode.picture, barcode.width),
    综合: combinedPage,
  }

  // The page is built inside replyOf, so an error while drawing the codes of the combined page is
  // reported like a failed print. Awaiting also suits the other pages, which are built without
  // waiting.
  const [print, printing] = useBusy(async (name: keyof typeof pages) => {
    const reply = await replyOf(async (engine) =>
      engine.receipt({ html: await pages[name](), pageSize: '80mm' }),
    )
    return reply.success ? succeed(`${name}测试打印成功`) : fail('打印失败：', reply.error)
  })

  return {
    text,
    image,
    qrCode,
    barcode,
    combined,
    chooseImage,
    generateQRCode,
    generateBarcode,
    print,
    printing,
  }
}
