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
  let group = subscriptions.get(channel)
  if (!group) {
    group = new Set()
    subscriptions.set(channel, group)
    window.mensaro.events.on(channel, (_delivery, payload) => distribute(channel, payload))
  }
  const subscription = { listener }
  group.add(subscription)
  return () => void subscriptions.get(channel)?.delete(subscription)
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
