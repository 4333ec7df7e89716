import type { Requests } from '@/host/ipc'
import type { EventChannel, Events } from './events'
import type { memberGroups, topLevelMembers } from './members'

type Answer<C extends keyof Requests> = Promise<Awaited<ReturnType<Requests[C]>>>
type RecordOf<C extends keyof Requests> = NonNullable<Parameters<Requests[C]>[0]>
type Field<R, K> = K extends keyof R ? R[K] : never

type Member<M> = M extends { kind: 'request'; channel: infer C extends keyof Requests }
  ? (...args: Parameters<Requests[C]>) => Answer<C>
  : M extends {
        kind: 'packed'
        channel: infer C extends keyof Requests
        fields: infer F extends readonly string[]
      }
    ? (...args: Partial<{ -readonly [I in keyof F]: Field<RecordOf<C>, F[I]> }>) => Answer<C>
    : M extends { kind: 'listener'; channel: infer C extends EventChannel }
      ? (listener: (payload: Events[C]) => void) => void
      : M extends { kind: 'subscription' }
        ? (listener: () => void) => () => void
        : () => void

type Members<Group> = { readonly [Name in keyof Group]: Member<Group[Name]> }

/** The one object through which a page reaches the host, as `window.mensaro`. */
export type Bridge = Members<typeof topLevelMembers> & {
  readonly [Group in keyof typeof memberGroups]: Members<(typeof memberGroups)[Group]>
} & {
  invoke<C extends keyof Requests>(channel: C, ...args: Parameters<Requests[C]>): Answer<C>
  events: {
    on<C extends EventChannel>(
      channel: C,
      listener: (delivery: object, payload: Events[C]) => void,
    ): void
    removeAllListeners(channel: EventChannel): void
  }
  readonly process: {
    platform: string
    arch: string
    versions: { node: string; shell: string; chrome: string; v8: string }
  }
}
