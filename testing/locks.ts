type Work = (lock: object | null) => unknown

/** `navigator.locks` for one page or several: who asks for a name that is held waits for it. */
export function openLocks() {
  const held = new Map<string, Promise<unknown>>()
  async function request(name: string, ...[options, given]: [Work] | [LockOptions, Work]) {
    const work = given ?? (options as Work)
    const before = held.get(name)
    if (before && given && (options as LockOptions).ifAvailable) return work(null)
    const turn = Promise.resolve(before).then(() => work({ name }))
    const end = turn.then(
      () => {},
      () => {},
    )
    held.set(name, end)
    void end.then(() => held.get(name) === end && held.delete(name))
    return turn
  }
  return {
    request,
    query: async () => ({ held: [...held.keys()].map((name) => ({ name })), pending: [] }),
  }
}
