import type { Id } from '@/common/id'

type PrintType = 'receipt' | 'kitchen' | 'notice'

/** One copy for one printer, whatever kind of printer it is. */
export interface PrintJob {
  printerId: Id
  /** Anything but "kitchen" and "notice" is laid out as a receipt. */
  printType?: PrintType
  /** The document for printers that the operating system drives. */
  html?: string
  /** The content for ESC/POS and cloud printers; amounts are yuan. */
  orderData?: OrderData
  notice?: PrintNotice
}

export interface OrderData {
  storeName?: string
  orderNo: string
  tableName?: string | null
  orderTime: string
  cashier?: string
  customerNo?: string | null
  customerNoLabel?: string
  items: OrderLine[]
  originalAmount: number
  additionalFees?: { fee_name: string; amount: number }[]
  discountAmount?: number
  finalAmount: number
  /** The label that the customer reads, not the pay method's code. */
  paymentMethod?: string
  printTime?: string
  /** From the price of the dishes to what is paid. Without it the amounts above are the totals. */
  totals?: TotalRow[]
  /** What the kitchen has to heed for the whole order. */
  remark?: string | null
}

interface TotalRow {
  label: string
  text: string
}

/** The rows of a receipt's totals, of which the last is what the guest pays. */
export function totalsOf(
  order: Partial<OrderData>,
  yuan: (amount: number | undefined, name: string) => string,
): TotalRow[] {
  const row = (label: string, amount?: number, sign = '') => ({
    label,
    text: `${sign}¥${yuan(amount, label)}`,
  })
  return (
    order.totals ?? [
      row('原价', order.originalAmount),
      ...(order.additionalFees ?? []).map(({ fee_name, amount }) => row(fee_name, amount)),
      ...(Number(order.discountAmount) > 0 ? [row('折扣', order.discountAmount, '-')] : []),
      row('实付', order.finalAmount),
    ]
  )
}

interface OrderLine {
  dish_name: string
  quantity: number
  subtotal: number
  remark?: string | null
  is_added?: boolean | number | null
}

export interface PrintNotice {
  title?: string
  lines?: string[]
  timeText?: string
}

/** `mode` is absent when the job was refused before a route was chosen or an exception ended it. */
export interface PrintResult {
  success: boolean
  error?: string
  mode?: string
  /** The cloud printer service's own result code. */
  rawCode?: number | string
}
