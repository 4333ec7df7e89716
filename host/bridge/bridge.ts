/*
 * Derives the type of `window.mensaro` from the table of functions and the host's handlers, so
 * that a changed handler shows up as a type error in the pages that call it. Nothing here exists
 * at run time; the object itself is built to match in the client script.
 */
import type { Requests } from '@/host/ipc'
import type { EventChannel, Events } from './events'
import type { functionGroups, topLevelFunctions } from './functions'

/**
 * Unwraps a handler's promise before wrapping it again, so plain and async handlers both give one
 * promise.
 */
type Answer<C extends keyof Requests> = Promise<Awaited<ReturnType<Requests[C]>>>
type RecordOf<C extends keyof Requests> = NonNullable<Parameters<Requests[C]>[0]>
type Field<R, K> = K extends keyof R ? R[K] : never

/**
 * Matches a table entry by its kind. Packed fields become optional arguments in the order of the
 * table; what is left over, notices and removers, takes no arguments.
 */
type BridgeFunction<D> = D extends { kind: 'request'; channel: infer C extends keyof Requests }
  ? (...args: Parameters<Requests[C]>) => Answer<C>
  : D extends {
        kind: 'packed'
        channel: infer C extends keyof Requests
        fields: infer F extends readonly string[]
      }
    ? (...args: Partial<{ -readonly [I in keyof F]: Field<RecordOf<C>, F[I]> }>) => Answer<C>
    : D extends { kind: 'listener'; channel: infer C extends EventChannel }
      ? (listener: (payload: Events[C]) => void) => void
      : D extends { kind: 'subscription' }
        ? (listener: () => void) => () => void
        : () => void

type Functions<Group> = { readonly [Name in keyof Group]: BridgeFunction<Group[Name]> }

/** The one object through which a page reaches the host, as `window.mensaro`. */
export type Bridge = Functions<typeof topLevelFunctions> & {
  readonly [Group in keyof typeof functionGroups]: Functions<(typeof functionGroups)[Group]>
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
    /** Tells this run of the application from others. */
    startedAt: number
    /** The run before it broke off. */
    isAfterCut: boolean
    versions: { node: string; shell: string; chrome: string; v8: string }
  }
}
