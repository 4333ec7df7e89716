import { watch } from 'vue'
import { leftToStaff } from '@/ui/core/leftToStaff'

/** For each warning that is left to the staff from now on. */
export const hearWarnings = (hear: (message: string) => void) =>
  watch(
    () => leftToStaff.length,
    (now, before) => now > before && hear(leftToStaff[0].message),
    { flush: 'sync' },
  )
