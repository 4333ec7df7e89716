import { withTimeout } from '@/host/utils/timeout'

const lastOfDevice = new Map<string, Promise<void>>()

/** Runs one task at a time for each device; a task that waits too long fails and never runs. */
export async function inTurn<T>(
  device: string,
  task: () => Promise<T>,
  patience = 60_000,
): Promise<T> {
  const before = lastOfDevice.get(device) ?? Promise.resolve()
  let leave = () => {}
  const left = new Promise<void>((resolve) => (leave = resolve))
  const last = before
    .then(() => left)
    .then(() => {
      if (lastOfDevice.get(device) === last) lastOfDevice.delete(device)
    })
  lastOfDevice.set(device, last)
  try {
    await withTimeout(before, patience, '打印机正忙，排队等待')
    return await task()
  } finally {
    leave()
  }
}
