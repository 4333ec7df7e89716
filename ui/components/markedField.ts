import { watch, type Ref } from 'vue'

/** A dialog that was left with a marked field opens without the mark. */
export function renewWhenLeft(fault: Ref<string>, element: () => Element, renew: () => void): void {
  watch(fault, (now, _before, onCleanup) => {
    if (!now) return
    const field = element()
    const observer = new ResizeObserver(() => {
      if (field.closest('.el-overlay, .el-popper')?.checkVisibility() === false) renew()
    })
    observer.observe(field)
    onCleanup(() => observer.disconnect())
  })
}
