import { isAbsolute } from 'node:path'
import type { IdleContent } from '@/common/displayConfig'
import type { Id } from '@/common/id'
import { getAbsolutePath } from '@/host/services/images/imageManager'
import { mediaAddress } from '@/shell/media'

/**
 * The address under which the page loads a picture or video; empty when there is none. Only what
 * this till's staff chose may lie outside the image store.
 */
export function resolveMediaUrl(reference: unknown, { inStore = false } = {}): string {
  const text = typeof reference === 'string' ? reference.trim() : ''
  if (/^(data|https?):/i.test(text)) return text
  const path = !inStore && isAbsolute(text) ? text : getAbsolutePath(text)
  return path ? mediaAddress(path) : ''
}

export const idleScreen = (content: IdleContent) => ({
  mode: 'idle' as const,
  data: {
    content: {
      ...content,
      ...(content.imagePath && { imagePath: resolveMediaUrl(content.imagePath) }),
      ...(content.videoPath && { videoPath: resolveMediaUrl(content.videoPath) }),
    },
  },
})

interface ShownLine {
  id?: Id
  dish_name?: string
  name?: string
  dish_image?: string | null
  image?: string | null
  quantity?: number
  /** What one costs the guest. */
  price?: number
  specifications?: string | null
  spec_text?: string | null
}

export interface ShownOrder {
  order_no?: string
  orderNo?: string
  customer_no?: string
  customerNo?: string
  total_amount?: number
  totalAmount?: number
  /** The rows of its bill, of which the last is the total. */
  totals?: { label: string; text: string }[]
  created_at?: string
  createTime?: string
  items?: ShownLine[]
}

function orderLine(line: ShownLine, index: number) {
  const name = line.dish_name || line.name
  const reference = line.dish_image || line.image
  const image = resolveMediaUrl(reference, { inStore: true })
  if (reference && !image)
    console.warn(`[CustomerScreen] 菜品图片无法解析: 第 ${index + 1} 项 ${name}`)
  const quantity = line.quantity || 1
  const price = line.price || 0
  const specifications = line.specifications || line.spec_text || ''
  return { id: line.id, name, image, quantity, price, specifications, subtotal: quantity * price }
}

export const orderScreen = (order: ShownOrder) => ({
  mode: 'order' as const,
  data: {
    orderNo: order.order_no || order.orderNo,
    customerNo: order.customer_no || order.customerNo,
    totalAmount: order.total_amount || order.totalAmount || 0,
    totals: order.totals,
    items: (order.items || []).map(orderLine),
    createTime: order.created_at || order.createTime || new Date().toISOString(),
  },
})

export interface ShownPayment {
  amount?: number
  payMethod?: string
  qrCode?: string
  message?: string
}

export const paymentScreen = (payment: ShownPayment) => ({
  mode: 'payment' as const,
  data: {
    amount: payment.amount || 0,
    payMethod: payment.payMethod || 'cash',
    qrCode: resolveMediaUrl(payment.qrCode) || null,
    message: payment.message || '请支付',
  },
})

export interface ShownResult {
  success?: boolean
  amount?: number
  change?: number
  payMethod?: string
  message?: string
}

export const resultScreen = (result: ShownResult) => ({
  mode: 'payment-complete' as const,
  data: {
    success: result.success !== false,
    amount: result.amount || 0,
    change: result.change || 0,
    payMethod: result.payMethod || 'cash',
    message: result.message || '支付成功，感谢惠顾！',
  },
})

export interface ShownPromotion {
  title?: string
  image?: string
  video?: string
  description?: string
}

export const promotionScreen = (promotion: ShownPromotion) => ({
  mode: 'promotion' as const,
  data: {
    title: promotion.title || '',
    image: resolveMediaUrl(promotion.image),
    video: resolveMediaUrl(promotion.video),
    description: promotion.description || '',
  },
})

export interface ShownCall {
  number?: string
  message?: string
}

export const callScreen = (call: ShownCall) => ({
  mode: 'call-number' as const,
  data: { number: call.number || '', message: call.message || '请取餐' },
})

/** One screen with its data, as the page gets it. */
export type Screen = ReturnType<
  | typeof idleScreen
  | typeof orderScreen
  | typeof paymentScreen
  | typeof resultScreen
  | typeof promotionScreen
  | typeof callScreen
>
