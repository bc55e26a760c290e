import { type JsonRecord, parseJsonRecord, recordOf } from '@marnu/maker-shared/records'
import type { DeviceLinkEnvelope, PeerKey } from '../types'
import { DeviceLinkError } from './deviceLinkError'
import { isDeviceId, parseScopedPeer, peerKeyOf, readRole, type Scope, type ScopeRole } from './peerKeys'

// How an envelope looks on its way to the relay and back. The relay knows devices; a peer that was let into one thing
// stands there as a device and, beside it, what it was let into.

export const PROTOCOL_VERSION = 1

/** What devices say to each other. All else is between a device and the relay. */
const ROUTED_KINDS = ['link-open', 'link-close', 'invoke', 'invoke-result', 'push'] as const
export type RoutedKind = (typeof ROUTED_KINDS)[number]

export type RoutedEnvelope = DeviceLinkEnvelope & { readonly kind: RoutedKind; readonly src: PeerKey }

/** What can arrive. */
export type ArrivedFrame =
  | { readonly kind: 'routed'; readonly envelope: RoutedEnvelope }
  | { readonly kind: 'relay-error'; readonly peer: PeerKey; readonly id?: string; readonly code: string }
  | { readonly kind: 'relay'; readonly name: string; readonly payload: JsonRecord }

const SCOPES = {
  sharedTask: { id: 'sharedTaskId', capability: 'shared-task-routing' },
  providerShare: { id: 'shareId', capability: 'provider-share-routing' },
} as const
const SCOPE_NAMES = ['sharedTask', 'providerShare'] as const
const MAX_ID_CHARS = 256

const isRouted = (kind: unknown): kind is RoutedKind => ROUTED_KINDS.includes(kind as RoutedKind)

/** The record to send. It never says who sends it: the relay does. */
export function toWire(
  { kind, id, dst, payload }: Omit<DeviceLinkEnvelope, 'v' | 'src'> & { readonly kind: RoutedKind },
  capabilities: readonly string[],
): JsonRecord {
  const frame = { v: PROTOCOL_VERSION, kind, ...(id !== undefined && { id }), payload }
  if (isDeviceId(dst)) return { ...frame, dst }
  const peer = parseScopedPeer(dst)
  if (!peer) throw new DeviceLinkError('BAD_REQUEST', 'no such peer')
  const { id: idName, capability } = SCOPES[peer.scope]
  if (!capabilities.includes(capability)) {
    throw new DeviceLinkError('VERSION_MISMATCH', `the relay does not know ${capability}`)
  }
  const target: ScopeRole = peer.role === 'guest' ? { role: 'guest', memberId: peer.memberId } : { role: 'host' }
  return { ...frame, dst: peer.deviceId, [peer.scope]: { [idName]: peer.scopeId, target } }
}

/** Null for whatever breaks the rules. */
export function readFrame(text: string, capabilities: readonly string[]): ArrivedFrame | null {
  const frame = parseJsonRecord(text)
  if (!frame || typeof frame.kind !== 'string') return null
  const { kind, payload } = frame
  const isError = kind === 'relay-error'
  if (!isRouted(kind) && !isError) return { kind: 'relay', name: kind, payload: recordOf(payload) }
  const keyOf = readScope(frame, capabilities, !isError)
  if (!keyOf) return null
  const { dst, id, code } = recordOf(payload)
  const peer = isError ? keyOf(dst, 'target') : keyOf(frame.src, 'source')
  if (peer === null) return null
  if (!isRouted(kind)) {
    return { kind: 'relay-error', peer, ...(isId(id) && { id }), code: typeof code === 'string' ? code : '' }
  }
  if (frame.id !== undefined && !isId(frame.id)) return null
  const own = isId(frame.id) ? { id: frame.id } : {}
  return { kind: 'routed', envelope: { v: PROTOCOL_VERSION, kind, ...own, src: peer, payload } }
}

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_ID_CHARS

/**
 * How the frame's devices are called here. A frame that names something shared is never taken for one of the account's own
 * devices, however broken it is.
 */
function readScope(
  frame: JsonRecord,
  capabilities: readonly string[],
  needsSource: boolean,
): ((deviceId: unknown, which: 'source' | 'target') => PeerKey | null) | null {
  const named = SCOPE_NAMES.filter((name) => frame[name] !== undefined)
  const [scope] = named
  if (!scope) return (deviceId) => (isDeviceId(deviceId) ? deviceId : null)
  if (named.length > 1 || !capabilities.includes(SCOPES[scope].capability)) return null
  const wire = recordOf(frame[scope])
  const scopeId = wire[SCOPES[scope].id]
  const roles = { source: readRole(recordOf(wire.source)), target: readRole(recordOf(wire.target)) }
  if (!roles.target || (needsSource && !roles.source)) return null
  return (deviceId, which) => keyIn(scope, scopeId, deviceId, roles[which])
}

function keyIn(scope: Scope, scopeId: unknown, deviceId: unknown, place: ScopeRole | null): PeerKey | null {
  if (!place || !isDeviceId(deviceId) || typeof scopeId !== 'string') return null
  const key = peerKeyOf({ scope, scopeId, deviceId, ...place })
  return parseScopedPeer(key) && key
}
