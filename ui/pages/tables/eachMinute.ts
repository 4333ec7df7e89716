import { onScopeDispose } from 'vue'

/** For as long as the page stands: meanwhile bookings fall due, and guests are late. */
export function eachMinute(look: () => unknown): void {
  const timer = setInterval(look, 60_000)
  onScopeDispose(() => clearInterval(timer))
}
