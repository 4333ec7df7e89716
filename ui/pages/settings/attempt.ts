import { reactive } from 'vue'
import { fail, failWithError } from '@/ui/core/actions'
import { useBusy } from '@/ui/core/busy'

/** Work through the bridge, whose calls throw when they don't reach the host. */
export async function attempt<Result>(failure: string, work: () => Promise<Result>) {
  try {
    return await work()
  } catch (error) {
    return failWithError(failure, error)
  }
}

/** `attempt` behind a button that shows it running. */
export function useAttempt<Args extends unknown[]>(
  failure: string,
  work: (...args: Args) => Promise<unknown>,
) {
  const [run, busy] = useBusy((...args: Args) => attempt(failure, () => work(...args)))
  return reactive({ run, busy })
}

/** The host's words for a refusal, in whichever field its channel has them. */
export const failWith = (reply: { message?: string; error?: string }, otherwise: string): false =>
  fail('', reply.message || reply.error || otherwise)
