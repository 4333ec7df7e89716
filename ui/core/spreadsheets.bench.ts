import { bench, vi } from 'vitest'
import { downloadFile } from './download'
import { exportDishes, exportOrders, parseDishImportFile } from './spreadsheets'

vi.mock('./download', () => ({ downloadFile: vi.fn() }))

const list = <Row>(row: (number: number) => Row) => Array.from({ length: 5000 }, (_, i) => row(i))

const orders = list((number) => ({
  order_no: `20260301123005${String(number).padStart(4, '0')}`,
  table_number: `A${number % 40}`,
  item_count: 6,
  original_amount: 128.5,
  discount_rate: 0.88,
  final_amount: 113,
  pay_method: 'wechat',
  status: 'completed',
  order_time: '2026-03-01 12:30:05',
  pay_time: '2026-03-01 13:02:41',
  remark: `不要葱 ${number}`,
}))

await exportDishes(
  list((number) => ({ name: `菜${number}`, category_name: '热菜', price: 28, tags: '["辣"]' })),
)
const menu = vi.mocked(downloadFile).mock.lastCall![1]

bench('export 5000 orders', async () => void (await exportOrders(orders)))

bench('import 5000 dishes', async () => void (await parseDishImportFile(menu)))
