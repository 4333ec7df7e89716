/*
 * Holds made-up orders, lines, history entries and queue tasks for previews and test prints. The
 * two orders are functions because their times, and the order number of the bench, are read from
 * the clock at each call. The rest are constants shared by whoever imports them, so don't change
 * them in place. The amounts of the orders are written by hand and have to be kept equal to the
 * sum of their lines.
 */
import type { PrintedLine, PrintedOrder } from './documents'

/** What the preview of a template shows. */
export const previewOrder = (): PrintedOrder => ({
  order_no: '20250108001',
  table_no: 'A01',
  customer_no: '88',
  created_at: new Date().toISOString(),
  original_amount: 42,
  final_amount: 42,
  discount_rate: 10,
  payment_method: 'wechat',
})

/**
 * 38 + 4 gives the 42 of previewOrder.
 */
export const previewLines: PrintedLine[] = [
  {
    dish_name: '宫保鸡丁',
    spec_name: '规格: 大份; 辣度: 微辣',
    quantity: 2,
    price: 19,
    subtotal: 38,
    remark: '少放花椒',
    category_name: '热菜',
  },
  { dish_name: '米饭', quantity: 2, price: 2, subtotal: 4, category_name: '主食' },
]

/** What the test bench prints. */
export const benchOrder = () => ({
  order_no: `TEST${Date.now()}`,
  table_no: '测试桌台-A01',
  customer_no: '888',
  original_amount: 140,
  final_amount: 140,
  payment_method: 'cash',
  discount_rate: 10,
  created_at: new Date().toISOString(),
})

/**
 * 38 + 68 + 4 + 12 + 18 gives the 140 of benchOrder.
 */
export const benchLines = [
  { dish_name: '宫保鸡丁', quantity: 1, price: 38, subtotal: 38, remark: '不要辣椒' },
  { dish_name: '水煮鱼', quantity: 1, price: 68, subtotal: 68, remark: '' },
  { dish_name: '米饭', quantity: 2, price: 2, subtotal: 4, remark: '' },
  { dish_name: '可乐', quantity: 2, price: 6, subtotal: 12, remark: '加冰' },
  { dish_name: '酸辣土豆丝', quantity: 1, price: 18, subtotal: 18, remark: '' },
]

/**
 * Printer names and order numbers come from the position and end in 1 to 3. They stand before the
 * row's own values, so a row that named its own would keep it.
 */
export const sampleHistory = [
  { print_type: 'receipt', table_no: 'A01', status: 'success', print_mode: 'html' },
  {
    print_type: 'kitchen',
    table_no: 'B02',
    status: 'success',
    print_mode: 'escpos',
    paper_size: '58mm',
    copies: 2,
  },
  { print_type: 'receipt', table_no: 'C03', status: 'failed', print_mode: 'html' },
].map((row, index) => ({
  printer_name: `测试打印机-${index + 1}`,
  order_no: `TEST00${index + 1}`,
  ...row,
}))

/**
 * One task with priority 1 and one with 0, both for the same printer_id.
 */
export const sampleTasks = [
  {
    printer_id: 1,
    print_type: 'receipt',
    content: { orderNo: 'QUEUE001', items: [] },
    priority: 1,
  },
  {
    printer_id: 1,
    print_type: 'kitchen',
    content: { orderNo: 'QUEUE002', items: [] },
    priority: 0,
  },
]
