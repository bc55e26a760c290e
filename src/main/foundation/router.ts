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
import type { AppWindow, BridgeCall, Shell, Unsubscribe } from '../../shell/types'

/** Who asks: a window of the app, or one of the user's linked devices. */
export type Caller =
  { readonly kind: 'window'; readonly window: AppWindow } | { readonly kind: 'device'; readonly deviceId: string }

type Answering = RequestChannel | SendChannel | SyncChannel
type CallOf<C> = C extends { readonly types?: infer F } ? Extract<F, (...args: never[]) => unknown> : never

type Handler<C extends Answering> = (
  caller: Caller,
  ...args: UntrustedArgs<CallOf<C>>
) => C extends SyncChannel ? ReturnType<CallOf<C>> : ReturnType<CallOf<C>> | Promise<Awaited<ReturnType<CallOf<C>>>>

export interface Router {
  /** Serves one channel. A second handler for the same channel is a fault of the program and throws. */
  handle<C extends Answering>(channel: C, handler: Handler<C>): Unsubscribe
  /** Answers a call after the test of its sender. Linked devices come in here, too. */
  dispatch(caller: Caller, channelName: string, args: readonly unknown[]): unknown
  /**
   * Lets the requests of these families wait, in order, until something is ready: a window is there before the owner's
   * data is open. When it fails they are answered by their handlers, which know what is missing.
   */
  holdBack(families: readonly string[], ready: Promise<unknown>): void
  /** Sends an event to every window of the app. */
  push<P>(channel: PushChannel<P>, payload: P, ownerStamp?: DataOwnerPushStamp): void
  pushTo<P>(window: AppWindow, channel: PushChannel<P>, payload: P, ownerStamp?: DataOwnerPushStamp): void
  /** Every push to all windows is offered here first; linked devices listen. */
  onPush(listener: (channelName: string, payload: unknown, ownerStamp?: DataOwnerPushStamp) => void): Unsubscribe
  dispose(): void
}

/** Fails for every caller that is not a window of the app. */
export function assertTrustedAppRendererEvent(caller: Caller): asserts caller is Extract<Caller, { kind: 'window' }> {
  if (caller.kind !== 'window' || !caller.window.isAlive()) {
    throwIpcError('PERMISSION_DENIED', 'the request does not come from a window of the app')
  }
}

export function createRouter(shell: Pick<Shell, 'bridge' | 'windows'>): Router {
  const declared = new Map<string, Channel>()
  collect(hostChannels, declared)
  const handlers = new Map<string, (caller: Caller, ...args: unknown[]) => unknown>()
  const heldBack = new Map<string, Promise<void>>()
  const pushListeners = new Set<Parameters<Router['onPush']>[0]>()

  function dispatch(caller: Caller, channelName: string, args: readonly unknown[]): unknown {
    const channel = declared.get(channelName)
    const handler = handlers.get(channelName)
    if (!channel || channel.kind === 'push') throwIpcError('NOT_FOUND', `no such request: ${channelName}`)
    if (channel.callers === 'app') assertTrustedAppRendererEvent(caller)
    if (!handler) throwIpcError('UNSUPPORTED_CAPABILITY', `nothing serves ${channelName}`)
    const held = channel.kind === 'request' && heldBack.get(familyOf(channelName))
    return held ? held.then(() => handler(caller, ...args)) : handler(caller, ...args)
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

  return {
    handle(channel, handler) {
      if (declared.get(channel.name) !== channel) throw new Error(`channel ${channel.name} is not declared`)
      if (handlers.has(channel.name)) throw new Error(`channel ${channel.name} has a handler already`)
      handlers.set(channel.name, handler as (caller: Caller, ...args: unknown[]) => unknown)
      return () => handlers.delete(channel.name)
    },
    dispatch,
    holdBack(families, ready) {
      const goOn = () => {
        for (const family of families) heldBack.delete(family)
      }
      const held = ready.then(goOn, goOn)
      for (const family of families) heldBack.set(family, held)
    },
    push(channel, payload, ownerStamp) {
      for (const listener of pushListeners) listener(channel.name, payload, ownerStamp)
      for (const window of shell.windows.all()) pushTo(window, channel, payload, ownerStamp)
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

const familyOf = (channelName: string) => channelName.split(':', 1)[0] ?? ''

function collect(tree: ChannelTree, into: Map<string, Channel>): void {
  for (const node of Object.values(tree)) {
    if (!isChannel(node)) collect(node, into)
    else if (into.has(node.name)) throw new Error(`two bridge members for the channel ${node.name}`)
    else into.set(node.name, node)
  }
}
