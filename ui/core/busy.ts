import { ref } from 'vue'

/** An action with the flag for its button; while it runs, another start is ignored. */
export function useBusy<Args extends unknown[]>(action: (...args: Args) => Promise<unknown>) {
  const busy = ref(false)
  async function run(...args: Args) {
    if (busy.value) return
    busy.value = true
    try {
      await action(...args)
    } finally {
      busy.value = false
    }
  }
  return [run, busy] as const
}
