/*
 * Mounts the export dialog alone, with six sample dishes and three columns, and puts openExport on
 * window for a test to swap the records and open it.
 */
import ElementPlus from 'element-plus'
import { createApp, h, ref } from 'vue'
import DataExportDialog from '@/ui/components/DataExportDialog.vue'

const dishes = Array.from({ length: 6 }, (_, place) => ({ name: `菜${place}`, price: 8, stock: 0 }))
const columns = [
  { header: '菜名', key: 'name' },
  { header: '价格', key: 'price', format: (price: number) => `¥${price}` },
  { header: '库存', key: 'stock' },
]

const dialog = ref<InstanceType<typeof DataExportDialog>>()
const data = ref<object[]>(dishes)

const root = document.body.appendChild(document.createElement('div'))
// Reading data.value inside the render function is what carries a new list to the dialog.
createApp(() => h(DataExportDialog, { ref: dialog, data: data.value, columns, fileName: '菜单' }))
  .use(ElementPlus)
  .mount(root)

Object.assign(window, {
  openExport(records = dishes) {
    data.value = records
    dialog.value!.open()
  },
})
