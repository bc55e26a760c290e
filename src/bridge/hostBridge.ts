/*
 * Turns a tree of channel descriptions into a frozen object of functions with the same shape.
 * `buildMembers` walks the tree and leaves each channel to a builder: `buildMember` for the host
 * of this page, `buildRemoteMember` for a line to another device. Opening a path and the
 * accessibility flag have members of their own, found by channel name before the general ones.
 * What comes in by a synchronous read or a push goes through the parser of its channel before the
 * page gets it, where a push has one.
 */
import {
  type BridgeFacts,
  type Channel,
  type ChannelTree,
  type DeviceLine,
  type HostBridge,
  isChannel,
  type PushChannel,
  type SyncChannel,
} from '@marnu/maker-shared/channels'
import { parseDataOwnerPushStamp } from '@marnu/maker-shared/owner'
import type { HostConnection } from './bridgeConnection'

type Host = Pick<HostConnection, 'request' | 'send' | 'readSync' | 'on'>
type Member = (...args: never[]) => unknown

/** Builds the one object through which a page reaches the host. */
export function buildHostBridge(
  channels: ChannelTree,
  host: Host,
  facts: Omit<BridgeFacts, 'getFilePath' | 'bridgeOver'>,
): HostBridge {
  const special: Readonly<Record<string, Member>> = {
    'shell:open-path': (path: string) => openPath(host, path),
    ...accessibilitySupport(channels, host),
  }
  const members = buildMembers(channels, (channel) => special[channel.name] ?? buildMember(channel, host))
  // The facts and the two functions come after the members, so they win over a channel of the same
  // name at the top of the tree.
  return Object.freeze({
    ...members,
    ...facts,
    getFilePath: (file: object) => getFilePath(host, file),
    bridgeOver: (line: DeviceLine) => buildMembers(channels, (channel) => buildRemoteMember(channel, line)),
  }) as HostBridge
}

function buildMembers(tree: ChannelTree, build: (channel: Channel) => Member): object {
  const members = Object.entries(tree).map(([name, node]) => [
    name,
    isChannel(node) ? build(node) : buildMembers(node, build),
  ])
  return Object.freeze(Object.fromEntries(members))
}

function buildRemoteMember(channel: Channel, line: DeviceLine): Member {
  // Somebody else's device is offered only 'app-or-guest' channels; otherwise everything but 'app'
  // is offered.
  const isOffered = line.isOfSomebodyElse ? channel.callers === 'app-or-guest' : channel.callers !== 'app'
  if (channel.kind === 'push') {
    // Subscribing does nothing here instead of throwing, so code that subscribes and later stops
    // runs unchanged.
    if (!isOffered) return Object.assign(() => () => {}, { isRefused: true })
    return (listener: Member) => subscribe(channel, line, listener as (...values: unknown[]) => void)
  }
  if (channel.kind === 'request' && isOffered) return (...args) => line.request(channel.name, args)
  // Also reached by `send` and `sync` channels, whatever their callers, as a line is only used for
  // requests and pushes. Being async, it rejects and doesn't throw at the call.
  const refuse = async () => {
    throw new Error(`[DEVICE_LINK_CHANNEL_NOT_ALLOWED] ${channel.name} belongs to the computer itself`)
  }
  return Object.assign(refuse, { isRefused: true })
}

function buildMember(channel: Channel, host: Host): Member {
  switch (channel.kind) {
    case 'request':
      return (...args) => host.request(channel.name, args)
    case 'send':
      return (...args) => host.send(channel.name, args)
    case 'sync':
      return (...args) => readSync(channel, host, args)
    case 'push':
      return (listener: Member) => subscribe(channel, host, listener as (...values: unknown[]) => void)
  }
}

function readSync(channel: SyncChannel, host: Host, args: readonly unknown[]): unknown {
  try {
    // Only `null` and `undefined` give way to `empty`; a parsed 0 or false stays.
    return channel.parse(host.readSync(channel.name, args)) ?? channel.empty
  } catch {
    return channel.empty // start-up values are never an error for the page
  }
}

function subscribe(
  channel: PushChannel,
  host: Pick<Host, 'on'> | DeviceLine,
  listener: (...values: unknown[]) => void,
): () => void {
  return host.on(channel.name, (value: unknown, ownerStamp?: unknown) => {
    const payload = channel.parse ? channel.parse(value) : value
    // With a parser, `undefined` means a malformed value, and the event is dropped. Without one,
    // it is passed on like any other value.
    if (channel.parse && payload === undefined) return
    const stamp = parseDataOwnerPushStamp(ownerStamp)
    if (stamp) listener(payload, stamp)
    else listener(payload)
  })
}

/** The flag is read once and kept; a new listener hears it at once. */
function accessibilitySupport(channels: ChannelTree, host: Host): Record<string, Member> {
  const { getSync, onChanged } = (channels.accessibilitySupport ?? {}) as ChannelTree
  if (!getSync || !onChanged || !isChannel(getSync) || !isChannel(onChanged)) return {}
  if (getSync.kind !== 'sync' || onChanged.kind !== 'push') return {}
  let supported: unknown
  const current = () => {
    // A change that arrived before the first call has already filled the flag, and then the host
    // isn't read at all.
    supported ??= readSync(getSync, host, [])
    return supported
  }
  // Subscribed while the bridge is built, so that changes count even when the page has no listener
  // yet.
  subscribe(onChanged, host, (now) => {
    supported = now
  })
  return {
    [getSync.name]: current,
    [onChanged.name]: (listener: (supported: unknown) => void) => {
      const stop = subscribe(onChanged, host, listener)
      listener(current())
      return stop
    },
  }
}

/** The page or its connection went away while the request was under way. */
const NEVER_ANSWERED =
  /^(\[INTERNAL\] the connection to the host broke off|reply was never sent|Render frame was disposed( before WebFrameMain could be accessed)?)[.!]?$/

async function openPath(host: Host, path: string): Promise<unknown> {
  try {
    // The `await` is needed: a bare return would let the rejection pass by the catch below.
    return await host.request('shell:open-path', [path])
  } catch (failure) {
    const error = failure instanceof Error ? failure.message : String(failure)
    // "no answer from 'shell:open-path': Error: reply was never sent" becomes "reply was never
    // sent", which the pattern can match from its start. The page still gets the whole message as
    // `error`.
    const reason = error.replace(/^.*['"]shell:open-path['"]:? ?(Error: )?/, '')
    return { success: false, error, ...(NEVER_ANSWERED.test(reason) && { failureKind: 'ipc_lifecycle' }) }
  }
}

/** The shell reads the path from the file object itself, which it finds under a name that nobody can guess. */
async function getFilePath(host: Host, file: object): Promise<string | undefined> {
  if (!(file instanceof File)) return undefined
  const name = crypto.randomUUID()
  // `Symbol.for` finds the same symbol again from the name alone, and the name is all that the
  // request carries.
  const key = Symbol.for(name)
  // Without `configurable` the property couldn't be deleted afterwards and would hold on to the
  // file.
  Object.defineProperty(globalThis, key, { value: file, configurable: true })
  try {
    const path = await host.request('@file-path', [name])
    return typeof path === 'string' ? path : undefined
  } finally {
    Reflect.deleteProperty(globalThis, key)
  }
}
