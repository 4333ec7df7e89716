import { onScopeDispose } from 'vue'
import type { EventChannel, Events } from '@/host/bridge/events'
import { createLogger } from './log'

const log = createLogger('Events')

type Listener<C extends EventChannel> = (payload: Events[C]) => void

const subscriptions = new Map<EventChannel, Set<{ listener: Listener<never> }>>()

/** Apart from `onHostEvent`, where the lasting listener would keep the first page that asked. */
function subscriptionsTo(channel: EventChannel) {
  if (!subscriptions.has(channel)) {
    subscriptions.set(channel, new Set())
    window.mensaro.events.on(channel, (_delivery, payload) => distribute(channel, payload))
  }
  return subscriptions.get(channel)!
}

/**
 * Listens to a host event and returns the function that ends it. The bridge's own removers silence
 * the whole window, so pages subscribe here and never there.
 */
export function onHostEvent<C extends EventChannel>(channel: C, listener: Listener<C>): () => void {
  const subscription = { listener }
  const group = subscriptionsTo(channel).add(subscription)
  return () => void group.delete(subscription)
}

function distribute<C extends EventChannel>(channel: C, payload: Events[C]) {
  for (const { listener } of [...(subscriptions.get(channel) ?? [])]) {
    try {
      ;(listener as Listener<C>)(payload)
    } catch (error) {
      log.error(channel, error)
    }
  }
}

/** `onHostEvent` for as long as the component that calls it in its setup lives. */
export function useHostEvent<C extends EventChannel>(channel: C, listener: Listener<C>) {
  onScopeDispose(onHostEvent(channel, listener))
}
