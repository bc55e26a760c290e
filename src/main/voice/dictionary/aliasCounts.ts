/*
 * Counts how often each alias was heard, per node, and takes sightings back without lowering a
 * counter. A removal is written as a marker entry into the same map as the aliases, so both are
 * merged alike. Readers first index the markers into a floor per node, then count only what lies
 * above it. For terms that were moved, the resolver joins the aliases of the earlier additions
 * before the live list is built.
 */
import { groupBy } from '@marnu/maker-shared/groupBy'
import { parseJson } from '@marnu/maker-shared/records'
import { dictionaryTermKey, type VoiceInputDictionaryAlias } from '@marnu/maker-shared/voice/dictionary/entries'
import {
  compareHlc,
  deriveMoveTag,
  HLC_PREFIX_LENGTH,
  type HlcStamp,
  hlcWallMs,
  isMoveTag,
  maxHlc,
} from './hybridClock'
import { MAX_MOVE_EFFORT, MAX_MOVES, MAX_SIGHTINGS } from './limits'
import { mergeAliasMaps } from './mergeStates'
import {
  type DictionaryAliasState,
  type DictionaryIncarnation,
  type DictionaryMap,
  type DictionarySyncState,
  readCounterTotal,
  type SightingCounters,
  toDictionaryMap,
} from './syncState'

type AliasMap = DictionaryMap<DictionaryAliasState>

/** No alias begins like this: its key has no control characters. */
export const ALIAS_REMOVAL_KEY_PREFIX = '\u0000removed:'
/**
 * Stands inside each marker key. A marker of another version is not parsed and lowers no count,
 * yet its prefix still keeps it out of the live list.
 */
const MARKER_VERSION = 1

/** The sightings of an alias by one node that don't count any more: up to that count, not the later ones. */
export interface AliasRemovalMarker {
  readonly aliasKey: string
  readonly counterNodeId: string
  readonly removedCount: number
}

export interface AliasRemoval {
  readonly floor: SightingCounters
  readonly latestStamp: HlcStamp
}

export const isRemovalKey = (key: string) => key.startsWith(ALIAS_REMOVAL_KEY_PREFIX)

/**
 * One key for each pair of alias and node, so a later removal of the same pair meets the earlier
 * marker instead of adding another. JSON keeps the two parts apart whatever signs they hold.
 */
const markerKey = (aliasKey: string, nodeId: string) =>
  `${ALIAS_REMOVAL_KEY_PREFIX}${encodeURIComponent(JSON.stringify([MARKER_VERSION, aliasKey, nodeId]))}`

export function parseAliasRemovalMarker(key: string, value: DictionaryAliasState): AliasRemovalMarker | undefined {
  if (!isRemovalKey(key)) return undefined
  const payload = decode(key.slice(ALIAS_REMOVAL_KEY_PREFIX.length))
  if (!Array.isArray(payload) || payload.length !== 3 || payload[0] !== MARKER_VERSION) return undefined
  const [, aliasKey, counterNodeId]: readonly unknown[] = payload
  if (typeof aliasKey !== 'string' || !aliasKey || isRemovalKey(aliasKey)) return undefined
  if (typeof counterNodeId !== 'string' || !counterNodeId) return undefined
  // A marker carries its count in the field that holds a time in ordinary aliases. Its own
  // counters have to add up to zero, or it isn't taken for a marker.
  const removedCount = value.lastSeenAt
  if (!Number.isSafeInteger(removedCount) || removedCount <= 0 || readCounterTotal(value.counters) > 0) return undefined
  return { aliasKey, counterNodeId, removedCount }
}

function decode(text: string): unknown {
  try {
    return parseJson(decodeURIComponent(text))
  } catch {
    return undefined // no escape of ours
  }
}

export function indexAliasRemovalMarkers(aliases: AliasMap): DictionaryMap<AliasRemoval> {
  const removals = toDictionaryMap<{ floor: Record<string, number>; latestStamp: HlcStamp }>([])
  for (const [key, value] of Object.entries(aliases)) {
    const marker = parseAliasRemovalMarker(key, value)
    if (!marker) continue
    const { aliasKey, counterNodeId, removedCount } = marker
    const removal = removals[aliasKey] ?? { floor: toDictionaryMap([]), latestStamp: value.textStamp }
    // The highest count wins, so the order of the entries doesn't matter.
    removal.floor[counterNodeId] = Math.max(removal.floor[counterNodeId] ?? 0, removedCount)
    removal.latestStamp = maxHlc(removal.latestStamp, value.textStamp)
    removals[aliasKey] = removal
  }
  return removals
}

/**
 * Each node is cut at zero by itself, so a floor too high for one takes nothing from another.
 * Counters a: 5, b: 2 with floor a: 3 give 2 + 2 = 4; with floor a: 7 they give 0 + 2 = 2.
 */
export const readAliasStateVisibleCount = ({ counters }: DictionaryAliasState, floor: SightingCounters = {}): number =>
  Object.entries(counters).reduce((sum, [node, count]) => sum + Math.max(0, count - (floor[node] ?? 0)), 0)

/** Counts one more sighting of each text. */
export function buildAliases(
  aliases: AliasMap,
  texts: readonly string[],
  nodeId: string,
  stamp: HlcStamp,
  nowMs: number,
): AliasMap {
  if (!texts.length) return aliases
  const next = toDictionaryMap(Object.entries(aliases))
  for (const text of texts) {
    const key = dictionaryTermKey(text)
    if (!key) continue
    // Earlier counters are carried on, and the time never goes back even if the clock does. A text
    // that is listed twice counts twice.
    const { counters, lastSeenAt } = next[key] ?? { counters: toDictionaryMap<number>([]), lastSeenAt: 0 }
    next[key] = {
      ...{ text, textStamp: stamp, lastSeenAt: Math.max(lastSeenAt, nowMs) },
      counters: countSighting(counters, nodeId),
    }
  }
  return next
}

/**
 * Raises the counter of this node only and stops at MAX_SIGHTINGS. The new pair stands last
 * because it has to replace the node's old one.
 */
export const countSighting = (counters: SightingCounters, nodeId: string): SightingCounters =>
  toDictionaryMap([...Object.entries(counters), [nodeId, Math.min(MAX_SIGHTINGS, (counters[nodeId] ?? 0) + 1)]])

/** Takes back all sightings of an alias that are known so far, in `known`. */
export function removeAlias(aliases: AliasMap, known: AliasMap, aliasKey: string, stamp: HlcStamp): AliasMap {
  // The alias keeps its counters, and markers are laid over them. If a node stood at 5, its marker
  // says 5, and the next sighting, the sixth, shows the alias again with a count of 1. Counters at
  // zero get no marker, as the parser would refuse it.
  const counts = Object.entries(known[aliasKey]?.counters ?? {}).filter(([, count]) => count > 0)
  const markers = counts.map(([node, count]): readonly [string, DictionaryAliasState] => [
    markerKey(aliasKey, node),
    { text: '', textStamp: stamp, counters: toDictionaryMap([[node, 0]]), lastSeenAt: count },
  ])
  return mergeAliasMaps(aliases, toDictionaryMap(markers))
}

/** Drops what was removed before the cut-off and not seen since. */
export function gcExpiredRemovedAliases(aliases: AliasMap, cutoffMs: number): AliasMap {
  const expired = Object.entries(indexAliasRemovalMarkers(aliases)).filter(([aliasKey, { floor, latestStamp }]) => {
    const alias = aliases[aliasKey]
    return hlcWallMs(latestStamp) < cutoffMs && !(alias && readAliasStateVisibleCount(alias, floor) > 0)
  })
  if (!expired.length) return aliases
  // Alias and markers have to go together: without its marker, an alias with 5 sightings taken
  // back would show all 5 again.
  const gone = new Set(expired.map(([aliasKey]) => aliasKey))
  return toDictionaryMap(
    Object.entries(aliases).filter(([key, value]) => !gone.has(parseAliasRemovalMarker(key, value)?.aliasKey ?? key)),
  )
}

/** The aliases of an addition, with those of the additions that it was moved from. */
export type MovedAliasResolver = (recordKey: string, incarnation: DictionaryIncarnation) => AliasMap

/** A computer that doesn't know of a move yet counts aliases where the term was before. */
export function createMovedAliasResolver({ records }: DictionarySyncState): MovedAliasResolver {
  // Only additions with a tombstone can be what a term was moved from.
  const left = Object.entries(records).flatMap(([key, { incarnations, tombstones }]) =>
    Object.values(incarnations)
      .filter(({ tag }) => tombstones[tag] !== undefined)
      .map((incarnation) => ({ key, incarnation })),
  )
  const prefixOf = ({ tag }: DictionaryIncarnation) => tag.slice(0, HLC_PREFIX_LENGTH)
  // In an order of their own, so that all computers leave out the same.
  const byPrefix = new Map(
    [...groupBy(left, ({ incarnation }) => prefixOf(incarnation))].map(([prefix, sources]) => {
      const inOrder = sources.toSorted((a, b) => compareHlc(a.incarnation.tag, b.incarnation.tag))
      return [prefix, inOrder.slice(0, MAX_MOVES)]
    }),
  )
  const resolved = new Map<string, AliasMap>()
  // Shared by all calls of one resolver. Once it is spent, additions not yet resolved get just
  // their own aliases, while finished ones still come from the cache.
  let effort = MAX_MOVE_EFFORT

  const resolve: MovedAliasResolver = (recordKey, incarnation) => {
    const { tag, aliases } = incarnation
    const id = `${tag} ${recordKey}`
    const known = resolved.get(id)
    if (known) return known
    resolved.set(id, aliases) // what a circle of moves gets
    let whole = aliases
    for (const source of isMoveTag(tag) ? (byPrefix.get(prefixOf(incarnation)) ?? []) : []) {
      if (--effort < 0) break
      // The same prefix only narrows the search. A source counts if its tag, derived again for
      // this record, gives exactly this tag.
      if (deriveMoveTag(source.incarnation.tag, recordKey) !== tag) continue
      const before = resolve(source.key, source.incarnation)
      // A merge costs the size of both maps: with 10 left, one candidate takes 1, and joining maps
      // of 3 and 4 entries leaves 2.
      effort -= Object.keys(before).length + Object.keys(whole).length
      whole = mergeAliasMaps(whole, before)
    }
    resolved.set(id, whole)
    return whole
  }
  return resolve
}

/** What is heard in place of a term, by all of its additions, the most frequent first. */
export function mergeLiveAliases(
  recordKey: string,
  incarnations: readonly DictionaryIncarnation[],
  limit: number,
  resolve: MovedAliasResolver,
): readonly VoiceInputDictionaryAlias[] {
  const found = new Map<string, VoiceInputDictionaryAlias & { readonly textStamp: HlcStamp }>()
  for (const incarnation of incarnations) {
    const aliases = resolve(recordKey, incarnation)
    // Indexed after the moves are joined, so a marker also lowers counts that came from an earlier
    // addition.
    const removals = indexAliasRemovalMarkers(aliases)
    for (const [key, alias] of Object.entries(aliases)) {
      const count = isRemovalKey(key) ? 0 : readAliasStateVisibleCount(alias, removals[key]?.floor)
      if (!count) continue
      const known = found.get(key)
      // The spelling with the newest stamp is shown; on a tie the one found first stays. Counts
      // are added up regardless, so 3 in one addition and 2 in another give 5.
      const { text, textStamp } = known && known.textStamp >= alias.textStamp ? known : alias
      const lastSeenAt = Math.max(known?.lastSeenAt ?? 0, alias.lastSeenAt)
      found.set(key, { text, textStamp, count: count + (known?.count ?? 0), lastSeenAt })
    }
  }
  // Ties go to the alias seen last, then to the smaller key, so the limit cuts at the same place
  // whatever order the additions came in.
  return [...found]
    .sort(([keyA, a], [keyB, b]) => b.count - a.count || b.lastSeenAt - a.lastSeenAt || (keyA < keyB ? -1 : 1))
    .slice(0, limit)
    .map(([, { text, count, lastSeenAt }]) => ({ text, count, lastSeenAt }))
}
