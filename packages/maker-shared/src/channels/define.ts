import type { DataOwnerPushStamp } from '../owner'

/**
 * How a page and the host talk. A channel is declared once, in the file of its family, and the shape of that file's
 * record is the shape of the bridge object: `{ dialog: { showOpenFile: request<…>('dialog:show-open-file') } }` gives
 * `hostBridge.dialog.showOpenFile(…)`. The router checks the sender from the same declaration.
 */

/**
 * Who may call or hear: the app's own windows, the user's linked devices as well, or also guests, each of whom was let into
 * one session.
 */
type Callers = 'app' | 'app-or-device' | 'app-or-guest'

/** For requests that work as well from another computer: nothing that opens a window or a dialog on this one. */
export const forDevices = { callers: 'app-or-device' } as const
/** Besides, their first argument is the session: by that a guest is held to his own. */
export const forGuests = { callers: 'app-or-guest' } as const
/** Besides, they answer a list with something of each session. A guest gets what it says of his own. */
export const listForGuests = { callers: 'app-or-guest', isList: true } as const

/** What a device follows to hear a push: the list of sessions, or the session that the payload names. */
export type PushTopic = 'sessions' | 'session'

/** Turns what came over the wire into the value a page may see, or undefined to drop it. */
export type Parse<T> = (value: unknown) => T | undefined

type Call = (...args: never[]) => unknown

/** A question with a promised answer. */
export interface RequestChannel<F extends Call = Call> {
  readonly kind: 'request'
  readonly name: string
  readonly callers: Callers
  readonly isList?: boolean
  readonly types?: F
}

/** A message without an answer. */
export interface SendChannel<F extends Call = Call> {
  readonly kind: 'send'
  readonly name: string
  readonly callers: 'app'
  readonly types?: F
}

/** A start-up value read while the page waits. It never fails: a malformed answer becomes the empty value. */
export interface SyncChannel<F extends Call = Call> {
  readonly kind: 'sync'
  readonly name: string
  readonly callers: 'app'
  readonly parse: Parse<ReturnType<F>>
  readonly empty: ReturnType<F>
  readonly types?: F
}

/** An event from the host. Without `parse` the payload passes as it is. `callers`: who may hear it. */
export interface PushChannel<Payload = unknown> {
  readonly kind: 'push'
  readonly name: string
  readonly callers: Callers
  readonly topics: readonly PushTopic[]
  readonly parse?: Parse<Payload>
  readonly types?: Payload
}

export type Channel = RequestChannel | SendChannel | SyncChannel | PushChannel

export interface ChannelTree {
  readonly [member: string]: Channel | ChannelTree
}

interface CallOptions {
  readonly callers?: Callers
  readonly isList?: boolean
}

export function request<F extends Call>(name: string, options: CallOptions = {}): RequestChannel<F> {
  return { kind: 'request', name, callers: 'app', ...options }
}

export function send<F extends Call>(name: string): SendChannel<F> {
  return { kind: 'send', name, callers: 'app' }
}

export function sync<F extends Call>(name: string, parse: Parse<ReturnType<F>>, empty: ReturnType<F>): SyncChannel<F> {
  return { kind: 'sync', name, callers: 'app', parse, empty }
}

interface PushOptions<Payload> {
  readonly callers?: Callers
  readonly parse?: Parse<Payload>
  /** Without one no other computer hears it. */
  readonly topics?: readonly PushTopic[]
}

export function push<Payload = void>(name: string, options: PushOptions<Payload> = {}): PushChannel<Payload> {
  const { topics = [] } = options
  return { kind: 'push', name, callers: topics.length ? 'app-or-device' : 'app', ...options, topics }
}

export function isChannel(node: Channel | ChannelTree): node is Channel {
  return typeof node.kind === 'string' && typeof node.name === 'string'
}

/** Data of an owner comes with the stamp of the session it belongs to. */
type PushListener<Payload> = (payload: Payload, ownerStamp?: DataOwnerPushStamp) => void

/** The bridge object that belongs to a tree of channels. */
export type BridgeOf<T> = {
  readonly [K in keyof T]: T[K] extends RequestChannel<infer F>
    ? (...args: Parameters<F>) => Promise<Awaited<ReturnType<F>>>
    : T[K] extends SendChannel<infer F>
      ? (...args: Parameters<F>) => void
      : T[K] extends SyncChannel<infer F>
        ? (...args: Parameters<F>) => ReturnType<F>
        : T[K] extends PushChannel<infer P>
          ? (listener: PushListener<P>) => () => void
          : BridgeOf<T[K]>
}

/** What a handler gets: everything a page sends is unknown until the handler has looked at it. */
export type UntrustedArgs<F extends Call> = Unknowns<Parameters<F>>
type Unknowns<Args extends unknown[]> = { [K in keyof Args]: unknown }
