import { onScopeDispose } from 'vue'
import type { EventChannel, Events } from '@/host/bridge/events'
import { createLogger } from './log'

const log = createLogger('Events')

type Listener<C extends EventChannel> = (payload: Events[C]) => void

const subscriptions = new Map<EventChannel, Set<{ listener: Listener<never> }>>()

/**
 * Listens to a host event and returns the function that ends it. The bridge's own removers silence
 * the whole window, so pages subscribe here and never there.
 */
export function onHostEvent<C extends EventChannel>(channel: C, listener: Listener<C>): () => void {
  if (!subscriptions.has(channel)) {
    subscriptions.set(channel, new Set())
    // It stays for good, and a closure made here would keep the first page that asked.
    window.mensaro.events.on(channel, distribute.bind(null, channel))
  }
  const subscription = { listener }
  const group = subscriptions.get(channel)!.add(subscription)
  return () => void group.delete(subscription)
}

function distribute(channel: EventChannel, _delivery: object, payload: unknown) {
  for (const { listener } of [...(subscriptions.get(channel) ?? [])]) {
    try {
      listener(payload as never)
    } catch (error) {
      log.error(channel, error)
    }
  }
}

/** `onHostEvent` for as long as the component that calls it in its setup lives. */
export function useHostEvent<C extends EventChannel>(channel: C, listener: Listener<C>) {
  onScopeDispose(onHostEvent(channel, listener))
}
