/*
 * Turns a peer reached through a share into one string key and back, and checks the ids inside.
 * The key is a padded JSON array, longer than a device id may be, so isDeviceId refuses it and the
 * peer table can count such peers apart from plain devices. Reading ends by building the key again
 * with the same function that writes it.
 */
import { MAX_DEVICE_ID_CHARS } from '@marnu/maker-shared/deviceLink/sharedTasks'
import { parseJson } from '@marnu/maker-shared/records'
import type { PeerKey } from '../types'

/** What somebody was let into who has another account. */
export type Scope = 'sharedTask' | 'providerShare'

/** Whose device it is there: the one that shares it, or a guest's. */
export type ScopeRole = { readonly role: 'host' } | { readonly role: 'guest'; readonly memberId: string }

export type ScopedPeer = ScopeRole & {
  readonly scope: Scope
  readonly scopeId: string
  readonly deviceId: string
}

const MAX_KEY_CHARS = 2048
const PROVIDER_SHARE_TAG = 'provider-share'

export const isDeviceId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_DEVICE_ID_CHARS && /^[A-Za-z0-9][\w.:-]*$/.test(value)

export const isScopeId = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= MAX_DEVICE_ID_CHARS && /^[A-Za-z0-9][\w-]*$/.test(value)

/** The one spelling of a peer's key. */
export function peerKeyOf(peer: ScopedPeer): PeerKey {
  const { scope, scopeId, role, deviceId } = peer
  const parts = [scopeId, role, role === 'guest' ? peer.memberId : null, deviceId]
  const text = JSON.stringify(scope === 'providerShare' ? [PROVIDER_SHARE_TAG, ...parts] : parts)
  // At least one "~" is added: with a limit of 100, a text of 60 characters grows to 101, one of
  // 150 to 151.
  return text.padEnd(Math.max(text.length, MAX_DEVICE_ID_CHARS) + 1, '~')
}

/** Null for the id of a device, and for every other spelling. */
export function parseScopedPeer(key: unknown): ScopedPeer | null {
  if (typeof key !== 'string' || key.length <= MAX_DEVICE_ID_CHARS || key.length > MAX_KEY_CHARS) return null
  const parts = parseJson(key.slice(0, key.lastIndexOf(']') + 1))
  if (!Array.isArray(parts)) return null
  const isShare = parts.length === 5 && parts[0] === PROVIDER_SHARE_TAG
  if (!isShare && parts.length !== 4) return null
  const [scopeId, role, memberId, deviceId] = isShare ? parts.slice(1) : parts
  // JSON holds null for a host's member, while readRole accepts a host only with undefined.
  const place = readRole({ role, memberId: memberId ?? undefined })
  if (!isScopeId(scopeId) || !isDeviceId(deviceId) || !place) return null
  const peer: ScopedPeer = { scope: isShare ? 'providerShare' : 'sharedTask', scopeId, deviceId, ...place }
  // Other spacing or another number of "~" would parse to the same peer, which could then stand in
  // a map twice.
  return peerKeyOf(peer) === key ? peer : null
}

export function readRole({ role, memberId }: { readonly role?: unknown; readonly memberId?: unknown }) {
  if (role === 'host' && memberId === undefined) return { role } as const
  return role === 'guest' && isScopeId(memberId) ? ({ role, memberId } as const) : null
}
