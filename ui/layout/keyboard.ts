import { ref } from 'vue'

/** Whether the on-screen keyboard is shown, which several switches turn on and off. */
export const keyboardShown = ref(false)
