type Answer = { success: boolean; message?: string; error?: string }

/** The answer of a read that succeeded; a refusal throws its reason, as `useLoad` wants it. */
export function granted<Reply extends Answer>(reply: Reply) {
  if (!reply.success) throw new Error(reply.message || reply.error)
  return reply as Extract<Reply, { success: true }>
}
