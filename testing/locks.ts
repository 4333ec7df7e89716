type Work = (lock: object | null) => unknown

interface Lock {
  name: string
  mode: LockMode
  /** Before it, whoever shares it has to wait too. */
  start: Promise<unknown> | undefined
  end: Promise<unknown>
}

/** `navigator.locks` for one page or several: who asks for a name that is held waits for it. */
export function openLocks() {
  const held = new Set<Lock>()
  const newest = (name: string) => [...held].findLast((lock) => lock.name === name)

  async function request(name: string, ...[options, given]: [Work] | [LockOptions, Work]) {
    const work = given ?? (options as Work)
    const { mode = 'exclusive', ifAvailable } = given ? (options as LockOptions) : {}
    const before = newest(name)
    const shares = mode === 'shared' && before?.mode === mode
    if (before && !shares && ifAvailable) return work(null)
    const start = shares ? before.start : before?.end
    const turn = Promise.resolve(start).then(() => work({ name }))
    const lock = { name, mode, start, end: Promise.allSettled([turn, shares && before.end]) }
    held.add(lock)
    void lock.end.then(() => held.delete(lock))
    return turn
  }
  return {
    request,
    query: async () => ({ held: [...held].map(({ name, mode }) => ({ name, mode })), pending: [] }),
  }
}
