import {
  type Channel,
  type ChannelTree,
  hostChannels,
  isChannel,
  type PushChannel,
  type RequestChannel,
  type SendChannel,
  type SyncChannel,
  type UntrustedArgs,
} from '@marnu/maker-shared/channels'
import { throwIpcError } from '@marnu/maker-shared/ipcErrors'
import type { DataOwnerPushStamp } from '@marnu/maker-shared/owner'
import { recordOf } from '@marnu/maker-shared/records'
import type { Sendable } from '@marnu/maker-shared/wire'
import type { AppWindow, BridgeCall, Shell, Unsubscribe } from '../../shell/types'
import { createLogger } from './logger'
import { createStops } from './stops'

/** Who asks: a window of the app, one of the user's linked devices, or somebody whom the user has let into one session. */
export type Caller =
  | { readonly kind: 'window'; readonly window: AppWindow }
  | (FromAfar & { readonly kind: 'device' })
  | (FromAfar & { readonly kind: 'guest'; readonly sessionId: string; readonly memberId: string })

interface FromAfar {
  readonly deviceId: string
  /** As it calls itself. */
  readonly name?: string
  readonly isPhone?: boolean
  /** The same when it asks again because no answer came. */
  readonly requestId?: string
  /** Aborted once it may ask no more: what has not begun by then never does. */
  readonly shutOut?: AbortSignal
}

type Answering = RequestChannel | SendChannel | SyncChannel
type CallOf<C> = C extends { readonly types?: infer F } ? Extract<F, (...args: never[]) => unknown> : never

type Handler<C extends Answering> = (
  caller: Caller,
  ...args: UntrustedArgs<CallOf<C>>
) => C extends SyncChannel
  ? ReturnType<CallOf<C>>
  : ReturnType<CallOf<C>> | Promise<Sendable<Awaited<ReturnType<CallOf<C>>>>>

/** Handlers in the shape of their channels: one that is missing doesn't compile. Pushes have none. */
export type HandlersOf<T> = {
  readonly [K in keyof T as Serves<T[K]> extends true ? K : never]: T[K] extends Answering
    ? Handler<T[K]>
    : HandlersOf<T[K]>
}
type Serves<Node> = Node extends Answering
  ? true
  : Node extends PushChannel<never>
    ? false
    : true extends { [K in keyof Node]: Serves<Node[K]> }[keyof Node]
      ? true
      : false

export interface Router {
  /** Serves a whole tree of channels. The answer takes all of it back. */
  serve<T extends ChannelTree>(channels: T, handlers: HandlersOf<T>): Unsubscribe
  /** Serves these channels by whatever `load` registers: the first request for one of them loads it and waits. */
  serveLater(channels: ChannelTree, load: () => Promise<unknown>): void
  /** Serves one channel. A second handler for the same channel is a fault of the program and throws. */
  handle<C extends Answering>(channel: C, handler: Handler<C>): Unsubscribe
  /** Answers a call after the test of its sender. Linked devices come in here, too. */
  dispatch(caller: Caller, channelName: string, args: readonly unknown[]): unknown
  /**
   * Lets all requests but these wait, in order, until something is ready: a window is there before the owner's data is
   * open. When it fails they are answered by their handlers, which know what is missing. Where `isOver` holds then, they
   * were asked of an owner who has left, and are refused.
   */
  holdBackAllBut(channels: readonly ChannelTree[], ready: Promise<unknown>, isOver?: () => boolean): void
  /** Sends an event to every window of the app, but for the one that knows. */
  push<P>(channel: PushChannel<P>, payload: P, ownerStamp?: DataOwnerPushStamp, knowing?: AppWindow): void
  pushTo<P>(window: AppWindow, channel: PushChannel<P>, payload: P, ownerStamp?: DataOwnerPushStamp): void
  /** Pushes to all windows that linked devices may hear are offered here first. */
  onPush(listener: (channel: PushChannel, payload: unknown) => void): Unsubscribe
  dispose(): void
}

/** Fails for every caller that is not a window of the app. */
export function assertTrustedAppRendererEvent(caller: Caller): asserts caller is Extract<Caller, { kind: 'window' }> {
  if (caller.kind !== 'window' || !caller.window.isAlive()) {
    throwIpcError('PERMISSION_DENIED', 'the request does not come from a window of the app')
  }
}

/** Fails for every caller that is not one of the user's linked devices. */
export function requireLinkedDevice(caller: Caller): Extract<Caller, { kind: 'device' }> {
  return caller.kind === 'device' ? caller : throwIpcError('PERMISSION_DENIED', 'only another computer may ask this')
}

export function createRouter(shell: Pick<Shell, 'bridge' | 'windows'>): Router {
  const log = createLogger('router')
  const declared = new Map<string, Channel>()
  collect(hostChannels, declared)
  const handlers = new Map<string, (caller: Caller, ...args: unknown[]) => unknown>()
  const loaders = new Map<string, () => Promise<unknown>>()
  let heldBack:
    | { readonly free: ReadonlyMap<string, Channel>; readonly until: Promise<void>; readonly isOver: () => boolean }
    | undefined
  const pushListeners = new Set<Parameters<Router['onPush']>[0]>()

  function dispatch(caller: Caller, channelName: string, args: readonly unknown[]): unknown {
    const channel = declared.get(channelName)
    if (caller.kind !== 'window' && !isOpenTo(caller, channel, args)) {
      throwIpcError('DEVICE_LINK_CHANNEL_NOT_ALLOWED', `this computer does not offer ${channelName} to others`)
    }
    if (!channel || channel.kind === 'push') throwIpcError('NOT_FOUND', `no such request: ${channelName}`)
    if (channel.callers === 'app') assertTrustedAppRendererEvent(caller)
    const isCut = caller.kind === 'guest' && channel.kind === 'request' && channel.isList
    if (isCut)
      return Promise.resolve(answerInTurn(caller, channel, args)).then((list) => onlyOf(caller.sessionId, list))
    return answerInTurn(caller, channel, args)
  }

  function answerInTurn(caller: Caller, { kind, name }: Channel, args: readonly unknown[]): unknown {
    if (kind === 'request' && heldBack && !heldBack.free.has(name)) {
      const { until, isOver } = heldBack
      return until.then(() => {
        if (isOver()) throwIpcError('PRECONDITION_FAILED', 'the data owner has changed; ask again')
        return answer(caller, name, args)
      })
    }
    return answer(caller, name, args)
  }

  function answer(caller: Caller, channelName: string, args: readonly unknown[]): unknown {
    assertStillLetIn(caller)
    const handler = handlers.get(channelName)
    if (handler) return handler(caller, ...args)
    const load = loaders.get(channelName)
    if (!load) throwIpcError('UNSUPPORTED_CAPABILITY', `nothing serves ${channelName}`)
    return load().then(() => {
      const loaded = handlers.get(channelName)
      if (!loaded) throwIpcError('UNSUPPORTED_CAPABILITY', `nothing serves ${channelName}`)
      assertStillLetIn(caller)
      return loaded(caller, ...args)
    })
  }

  const syncChannels = [...declared.values()].filter(({ kind }) => kind === 'sync').map(({ name }) => name)
  const stop = shell.bridge.onCall(
    (call: BridgeCall) => dispatch({ kind: 'window', window: call.sender.window }, call.channel, call.args),
    syncChannels,
  )

  function pushTo<P>(window: AppWindow, channel: PushChannel<P>, payload: P, ownerStamp?: DataOwnerPushStamp) {
    if (ownerStamp) window.push(channel.name, payload, ownerStamp)
    else window.push(channel.name, payload)
  }

  function handle(channel: Answering, handler: (caller: Caller, ...args: unknown[]) => unknown): Unsubscribe {
    if (declared.get(channel.name) !== channel) throw new Error(`channel ${channel.name} is not declared`)
    if (handlers.has(channel.name)) throw new Error(`channel ${channel.name} has a handler already`)
    handlers.set(channel.name, handler)
    return () => handlers.delete(channel.name)
  }

  function serveTree(tree: ChannelTree, served: Readonly<Record<string, unknown>>): Unsubscribe[] {
    return Object.entries(tree).flatMap(([member, node]) => {
      if (!isChannel(node)) return serveTree(node, (served[member] ?? {}) as Readonly<Record<string, unknown>>)
      if (node.kind === 'push') return []
      return [handle(node, served[member] as Parameters<typeof handle>[1])]
    })
  }

  return {
    handle: (channel, handler) => handle(channel, handler as Parameters<typeof handle>[1]),
    serve(channels, served) {
      const stops = createStops(log)
      stops.add(...serveTree(channels, served))
      return stops.dispose
    },
    serveLater(channels, load) {
      const later = new Map<string, Channel>()
      collect(channels, later)
      for (const name of later.keys()) loaders.set(name, load)
    },
    dispatch,
    holdBackAllBut(channels, ready, isOver = () => false) {
      const free = new Map<string, Channel>()
      for (const tree of channels) collect(tree, free)
      const hold = { free, until: ready.then(goOn, goOn), isOver }
      function goOn() {
        // Another owner's data may be on its way already.
        if (heldBack === hold) heldBack = undefined
      }
      heldBack = hold
    },
    push(channel, payload, ownerStamp, knowing) {
      for (const listener of channel.callers === 'app' ? [] : pushListeners) {
        try {
          listener(channel as PushChannel, payload)
        } catch (error) {
          log.error(`a listener to ${channel.name} failed`, error)
        }
      }
      for (const window of shell.windows.all()) {
        if (window !== knowing) pushTo(window, channel, payload, ownerStamp)
      }
    },
    pushTo,
    onPush(listener) {
      pushListeners.add(listener)
      return () => pushListeners.delete(listener)
    },
    dispose() {
      stop()
      handlers.clear()
      pushListeners.clear()
    },
  }
}

/** By its declaration. Guests ask about their own session alone, which all but lists have as their first argument. */
function isOpenTo(caller: Exclude<Caller, { kind: 'window' }>, channel: Channel | undefined, args: readonly unknown[]) {
  if (channel?.kind !== 'request') return false
  return caller.kind === 'device'
    ? channel.callers !== 'app'
    : channel.callers === 'app-or-guest' && (channel.isList === true || args[0] === caller.sessionId)
}

function onlyOf(sessionId: string, list: unknown): readonly unknown[] {
  const isOwn = (entry: unknown) => {
    const { id, sessionId: named = id } = recordOf(entry)
    return named === sessionId
  }
  return Array.isArray(list) ? list.filter(isOwn) : []
}

function assertStillLetIn(caller: Caller): void {
  if (caller.kind !== 'window' && caller.shutOut?.aborted) {
    throwIpcError('DEVICE_LINK_ACCESS_REVOKED', 'this computer has shut the device out')
  }
}

function collect(tree: ChannelTree, into: Map<string, Channel>): void {
  for (const node of Object.values(tree)) {
    if (!isChannel(node)) collect(node, into)
    else if (into.has(node.name)) throw new Error(`two bridge members for the channel ${node.name}`)
    else into.set(node.name, node)
  }
}
