/*
 * Picks the compatibility profile for an upstream address by narrowing a table in steps: entries
 * whose base covers the address, then those with the longest base, then those of the asked auth
 * kind. The address-only lookups go through the same resolver.
 */
import { withoutTrailingSlashes } from '@marnu/model-providers/addresses'
import { listsModel } from './modelLists'
import { type CompatibilityProfile, profiles } from './profiles'

export interface CompatibilityTarget {
  readonly upstreamBase: string
  readonly authMode: string
}

/** The profile of the endpoint; none when several fit and say different things. */
export function resolveProviderCompatibilityProfile(
  { upstreamBase, authMode }: CompatibilityTarget,
  table: readonly CompatibilityProfile[] = profiles,
): CompatibilityProfile | undefined {
  const serving = table.filter(({ baseUrl }) => servesBase(baseUrl, upstreamBase))
  // With no match this is -Infinity, the later lists stay empty, and the set of size 0 leads to
  // undefined.
  const longest = Math.max(...serving.map(({ baseUrl }) => baseUrl.length))
  const closest = serving.filter(({ baseUrl }) => baseUrl.length === longest)
  const kind = authMode === 'api-key' ? 'key' : authMode
  const ofKind = closest.filter(({ authKind }) => authKind === kind)
  const candidates = ofKind.length ? ofKind : closest
  return new Set(candidates.map(policySignature)).size === 1 ? candidates[0] : undefined
}

/** For what an address alone decides. */
export const profileOf = (address: string, authMode = 'key'): CompatibilityProfile | undefined =>
  resolveProviderCompatibilityProfile({ upstreamBase: address, authMode })

/** Where the service has this model in a way of its own. */
export const serviceRouteOf = (address: string, model: string) =>
  profileOf(address)?.modelRoutes?.find(({ models }) => listsModel(models, model))

function servesBase(baseUrl: string, upstreamBase: string): boolean {
  if (!URL.canParse(upstreamBase)) return false
  const [own, asked] = [new URL(baseUrl), new URL(upstreamBase)]
  // Without its trailing slash, a base path /v1/ covers /v1 and /v1/chat, but not /v10.
  const path = withoutTrailingSlashes(own.pathname)
  return (
    own.protocol === asked.protocol &&
    own.port === asked.port &&
    isHost(own.hostname, asked.hostname) &&
    (asked.pathname === path || asked.pathname.startsWith(`${path}/`))
  )
}

function isHost(pattern: string, host: string): boolean {
  if (pattern === '*') return true
  // The leading dot lets *.b.c fit a.b.c and also b.c itself.
  return pattern.startsWith('*.') ? `.${host}`.endsWith(pattern.slice(1)) : host === pattern
}

/**
 * Entries that differ only in id, base or auth kind count as agreeing, whatever the order of their
 * fields.
 */
const policySignature = ({ id, baseUrl, authKind, ...policy }: CompatibilityProfile) =>
  JSON.stringify(Object.entries(policy).sort(([a], [b]) => (a < b ? -1 : 1)))
