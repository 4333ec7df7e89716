import { onScopeDispose } from 'vue'
import { leaveToStaff } from '@/ui/core/actions'
import { useHostEvent } from '@/ui/core/events'
import { tellMissedTickets } from '@/ui/core/printing/missedTickets'
import { hasPermission } from '@/ui/core/staff/permissions'
import { tellForgottenPayments } from '@/ui/core/unbookedPayments'
import { tellUnbookedRefunds } from '@/ui/core/unbookedRefunds'

const LOOK_EVERY = 30_000

/** Outlives the layout, as the warnings do. */
let told: { failure: string; close(): void } | undefined

async function tellBackupFailure() {
  const failure = hasPermission('manage_backup')
    ? await window.mensaro.autoBackup.getFailure()
    : undefined
  if (failure === told?.failure) return
  told?.close()
  told = failure
    ? { failure, close: leaveToStaff(`${failure}。请检查磁盘空间，并手动备份一次`) }
    : undefined
}

/** Tells whoever is signed in of what went wrong while nobody watched. */
export function useStaffWarnings(): void {
  const look = () =>
    void Promise.all([
      tellForgottenPayments(),
      tellUnbookedRefunds(),
      tellMissedTickets(),
      tellBackupFailure(),
    ]).catch(console.error)
  look()
  // Dishes were returned or moved, money was paid back, or another window has seen to the warning.
  useHostEvent(
    'table:changed',
    () => void Promise.all([tellMissedTickets(), tellUnbookedRefunds()]).catch(console.error),
  )
  const timer = setInterval(look, LOOK_EVERY)
  onScopeDispose(() => clearInterval(timer))
}
