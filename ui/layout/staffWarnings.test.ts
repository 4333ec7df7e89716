/*
 * Signs staff in one after another, each with a layout scope of their own, and counts the warnings
 * left after a failed backup.
 */
import { expect, test, vi } from 'vitest'
import { effectScope } from 'vue'
import { openPageBridge } from '@/testing/pageBridge'
import { leftToStaff } from '@/ui/core/leftToStaff'
import { useUserStore } from '@/ui/core/staff/user'
import { useStaffWarnings } from './staffWarnings'

test('a backup that failed is told once to each who may see to it, and to nobody else', async () => {
  vi.spyOn(console, 'error').mockReturnValue()
  openPageBridge()
  const getFailure = vi.fn().mockResolvedValue('自动备份失败')
  Object.assign(window.mensaro, { autoBackup: { getFailure } })
  // The user is set first, because `useStaffWarnings` looks at once; stopping the scope clears its
  // timer.
  const signIn = (permissions: string[]) => {
    useUserStore().setUser({ id: 1, username: 'a', name: '小王', role: '收银员', permissions })
    const layout = effectScope()
    layout.run(useStaffWarnings)
    return () => layout.stop()
  }
  // The second run finds the same failure already told; the third lacks the right, which closes
  // the warning.
  for (const [permissions, warnings] of [
    [['manage_backup'], 1],
    [['manage_backup'], 1],
    [[], 0],
  ] as const) {
    const signOut = signIn([...permissions])
    await new Promise((resolve) => setTimeout(resolve, 20))
    expect(leftToStaff).toHaveLength(warnings)
    signOut()
  }
})
