/*
 * Checks that `onHostEvent` shares one bridge listener among its subscribers; `send` collects what
 * the bridge is given, so the test can play the host.
 */
import { expect, test, vi } from 'vitest'
import { onHostEvent } from './events'

test('each listener is removed alone, and a failing one does not silence the others', () => {
  const send: ((delivery: object, payload: unknown) => void)[] = []
  const on = vi.fn((_channel: string, listener: (typeof send)[number]) => send.push(listener))
  vi.stubGlobal('window', { mensaro: { events: { on } } })
  vi.spyOn(console, 'error').mockImplementation(() => {})

  const reload = vi.fn()
  const endFirst = onHostEvent('table:changed', reload)
  onHostEvent('table:changed', () => {
    throw new Error('broken page')
  })
  onHostEvent('table:changed', reload)
  expect(on).toHaveBeenCalledTimes(1)

  // The same function subscribed twice runs twice, although the listener between them throws.
  send[0]({}, undefined)
  expect(reload).toHaveBeenCalledTimes(2)
  endFirst()
  // Ending a subscription again does nothing: the other `reload` stays, and the next event brings
  // the count from 2 to 3.
  endFirst()
  send[0]({}, undefined)
  expect(reload).toHaveBeenCalledTimes(3)
})
