import { messageOf } from '@/common/error'
import type { Bridge } from '@/host/bridge/bridge'
import { createLogger } from '@/ui/core/log'
import { plainReason } from '@/ui/lib/plainReason'

export const log = createLogger('PrintView')

type Engine = Bridge['print']

/** What a function of the printing engine answers when it succeeds. */
export type Success<Name extends keyof Engine> = Extract<
  Awaited<ReturnType<Engine[Name]>>,
  { success: true }
>

/** What every kind of print answers. */
export interface Outcome {
  success: boolean
  error?: string
  message?: string
  thrown?: true
}

function inPlainWords<Reply extends Omit<Outcome, 'thrown'>>(reply: Reply): Reply {
  if (reply.success) return reply
  const { error, message } = reply
  return {
    ...reply,
    ...(error && { error: plainReason(error) }),
    ...(message && { message: plainReason(message) }),
  }
}

/** Lets a call that broke off answer like one that was refused; only `thrown` tells them apart. */
export async function replyOf<Reply extends { success: boolean }>(
  call: (engine: Engine) => Promise<Reply>,
): Promise<
  | (Reply & { thrown?: undefined })
  | { success: false; error: string; thrown: true; data?: undefined; message?: undefined }
> {
  try {
    return inPlainWords(await call(window.mensaro.print))
  } catch (error) {
    log.error('请求失败:', error)
    return { success: false, error: messageOf(error), thrown: true }
  }
}
