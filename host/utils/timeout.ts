/** Settles as the task does, or fails once the time has passed; the task itself goes on. */
export async function withTimeout<T>(task: Promise<T>, ms: number, taskName: string): Promise<T> {
  let timer: NodeJS.Timeout | undefined
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error(`${taskName} 超时 (${ms}ms)`)), ms)
  })
  try {
    return await Promise.race([task, limit])
  } finally {
    clearTimeout(timer)
  }
}
